// What happens to an engine whose page is lost or hangs: on a server it ends, and its supervisor starts it anew. A page
// that was closed has not failed: the application ends, which may have to wait for the disk or for its user.
import type { Clock } from '../../../base/clock.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import { followQuits } from './quits.ts';
import { createRecovery } from './recovery.ts';

interface Health {
  ping(): void;
  /** Takes any answer as a sign that the page lives. */
  pong(): void;
  /** Forgets the silence so far: the computer sleeps, or wakes, so it was no fault of the page. */
  forgive(): void;
}

/**
 * Calls `fail` when the page hangs: every call reaches the main process through it, so the engine then serves nobody. All
 * times are monotonic, and no change of the system's clock ends an engine and its agents.
 */
function watchHealth(clock: Clock, fail: (isStillSo: () => boolean) => void): Health {
  /** When the oldest ping without an answer was sent. */
  let pingAt: number | undefined;
  let lookedAt = clock.monotonic();

  const isSilent = () => pingAt !== undefined && clock.monotonic() - pingAt > waits.pageSilence;

  function forgive(): void {
    pingAt = undefined;
  }

  clock.every(waits.healthLook, () => {
    const sinceLook = clock.monotonic() - lookedAt;
    lookedAt = clock.monotonic();
    if (sinceLook > waits.frozen) forgive();
    else if (isSilent()) fail(isSilent);
  });

  return {
    ping() {
      pingAt ??= clock.monotonic();
    },
    pong: forgive,
    forgive,
  };
}

export interface EngineWatch {
  ping(): void;
  pong(): void;
  /** Whether the last engine was quit by its user. True at most once. */
  takeCleanQuit(): boolean;
  noteTurn(id: string): void;
  /** Tells that the application is about to end itself. */
  noteLeaving(): void;
  /** The answer of a call, which then tells whether a quit has cut its turn. */
  mark(id: string, value: unknown): unknown;
}

/** Answers what to do when the engine fails. `turns` are the ids of the calls for turns that run. */
function onMac(context: MainContext, turns: () => string[]) {
  const quits = followQuits(context);
  const recovery = createRecovery(context, quits);
  const noteLeaving = () => quits.begin(turns(), recovery.isUnderWay());
  context.shell.lifecycle.beforeQuit(noteLeaving);
  return { ...quits, noteLeaving, fail: recovery.begin };
}

function onServer({ shell, mainWin, logError }: MainContext) {
  return {
    wasClean: false,
    join() {},
    noteLeaving() {},
    mark: (_id: string, value: unknown) => value,
    fail(isStillSo?: () => boolean) {
      if (!mainWin()) return;
      const why = `The engine ends: its page ${isStillSo ? 'does not answer' : 'is lost'}.`;
      logError(why);
      console.error(why);
      // Its agents end with the process.
      shell.lifecycle.exit(1);
    },
  };
}

export function watchEngine(context: MainContext, turns: () => string[]): EngineWatch {
  const { services, modes, shell, mainWin } = context;
  const { wasClean, join, noteLeaving, mark, fail } = modes.ZUV_LOCAL ? onMac(context, turns) : onServer(context);
  const health = watchHealth(services.clock, fail);
  let isTold = false;
  mainWin()?.on('process-gone', ({ reason, exitCode }) => {
    // Who quits the window's application on a Mac ends the browser alone, and means all.
    if (modes.ZUV_LOCAL && reason === 'browser-gone' && exitCode === 0) shell.lifecycle.quit();
    else fail();
  });
  for (const event of ['suspend', 'resume'] as const) shell.power.on(event, health.forgive);
  // The page is older than this watch, and may have crashed before.
  if (mainWin()?.isCrashed()) fail();

  return {
    ping: health.ping,
    pong: health.pong,
    takeCleanQuit() {
      const isClean = wasClean && !isTold;
      isTold = true;
      return isClean;
    },
    noteTurn: join,
    noteLeaving,
    mark,
  };
}
