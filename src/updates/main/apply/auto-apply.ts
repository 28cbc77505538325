// Installs a staged update by itself, once nobody works. Any doubt means "not now".
import { liveReqs } from '../../../agents/main/running-turns.ts';
import { attemptAsync } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';
import type { AutoApply, PendingUpdate, Swap, UpdateBase } from '../parts.ts';
import type { LoopGuard } from './loop-guard.ts';

/** Unanswered questions after which a page that never answered has no say: it has never finished its start. */
const HANDSHAKE_GIVEUP = 5;
/** The same for a page that has answered before, and hangs. */
const HANDSHAKE_HARD_GIVEUP = 60;

/** Whether an agent works. A turn between two attempts has no process, but its request lives. */
const isAtWork = ({ ports }: UpdateBase) => liveReqs().length > 0 || ports.processes.liveProcs.size > 0;

/** Ends this process, for which the swap script waits. */
export function leave({ context, ports }: Pick<UpdateBase, 'context' | 'ports'>): void {
  if (context.modes.ZUV_LOCAL) ports.noteLeaving();
  ports.processes.killAllRuns();
  context.shell.lifecycle.exit(0);
}

export function createAutoApply(
  base: UpdateBase,
  { proveUpdate }: Pick<Swap, 'proveUpdate'>,
  guard: LoopGuard,
): AutoApply {
  const { context, ports, state } = base;
  const { registry, shell, mainWin, sendToPage } = context;
  const { clock } = context.services;
  let _autoApplyTimer: (() => void) | undefined;
  let isAttempting = false;
  let isQuitting = false;
  let _silentHandshakes = 0;
  let _rendererEverReplied = false;

  // The quit installs what waits, and nothing may open after it.
  shell.lifecycle.beforeQuit(() => {
    isQuitting = true;
  });

  const cancelRestart = () => sendToPage('zuv:restart-cancelled');

  function tryIn(ms: number): void {
    _autoApplyTimer?.();
    _autoApplyTimer = clock.after(ms, attemptAutoApply);
  }

  function giveUpFor(ms: number): void {
    cancelRestart();
    tryIn(ms);
  }

  /** Asks the page whether a restart is safe. Undefined when no answer came in time. */
  function askPage(): Promise<boolean | undefined> {
    let stopListening = () => {};
    const answered = new Promise<boolean>((resolve) => {
      stopListening = registry.once('zuv:restart-ready', (answer) => resolve(answer?.safe === true));
    });
    sendToPage('zuv:prepare-restart');
    return within(clock, waits.handshake, answered, undefined).finally(stopListening);
  }

  /** Whether the page's silence may be taken for a yes. */
  function hasNoSay(): boolean {
    if (_silentHandshakes >= HANDSHAKE_GIVEUP && !_rendererEverReplied) return true;
    if (_silentHandshakes >= HANDSHAKE_HARD_GIVEUP && ports.isPageHung()) return true;
    return mainWin()?.isCrashed() === true;
  }

  async function mayRestart(): Promise<boolean> {
    if (!mainWin()) return true;
    const isSafe = await askPage();
    if (isSafe === undefined) {
      _silentHandshakes++;
      return hasNoSay();
    }
    _silentHandshakes = 0;
    _rendererEverReplied = true;
    return isSafe && within(clock, waits.lastSaves, ports._kbDirAlDia(), false);
  }

  /**
   * Installs the update after the page's yes. The page was asked at the time `asked`. Its lock heals by itself, so
   * whatever takes longer than that ends here.
   */
  async function doAutoApply(update: PendingUpdate, asked: number): Promise<void> {
    // Staging takes a while, too: nothing that is saved or begun in that time may be lost.
    async function mayLeave(): Promise<boolean> {
      const isKept = await within(clock, waits.lastSaves, ports.keepWork(), false);
      const isLate = clock.monotonic() - asked > waits.lockHolds;
      return isKept && !isLate && !isQuitting && state._pendingUpdate === update && !isAtWork(base);
    }
    // A quit ends this process itself, once its other steps are done.
    if (await guard.stageOnce(update.version, mayLeave)) return isQuitting ? undefined : leave(base);
    giveUpFor(isAtWork(base) ? waits.busy : waits.afterFailure);
  }

  async function attemptNow(): Promise<void> {
    const { _pendingUpdate } = state;
    if (!_pendingUpdate || state._swapStaged || isQuitting) return;
    const { version } = _pendingUpdate;
    if (isAtWork(base)) return tryIn(waits.busy);
    if (!guard.autoApplyLoopSafe(version)) return tryIn(waits.autoApply);
    // Before the page locks its input: this may take a minute.
    if (!(await proveUpdate())) {
      guard.release(version);
      return tryIn(waits.afterFailure);
    }
    if (isAtWork(base)) return tryIn(waits.busy);
    const asked = clock.monotonic();
    if (await mayRestart()) await doAutoApply(_pendingUpdate, asked);
    else giveUpFor(waits.busy);
  }

  async function attemptAutoApply(): Promise<void> {
    _autoApplyTimer = undefined;
    isAttempting = true;
    const isOver = await attemptAsync(() => attemptNow().then(() => true));
    isAttempting = false;
    if (!isOver) giveUpFor(waits.afterFailure);
  }

  return {
    scheduleAutoApply() {
      if (!_autoApplyTimer && !isAttempting && !state._swapStaged) tryIn(waits.soon);
    },
  };
}
