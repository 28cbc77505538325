// A user at work, and the next start of the application, which goes on with what is left.
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { lastIsUnanswered } from '../../src/conversations/unanswered.ts';
import { waits as chatWaits } from '../../src/conversations/waits.ts';
import { waits } from '../../src/turns/waits.ts';
import type { CrashAct } from '../crash.ts';
import { watchedFs } from '../faults.ts';
import { startHeadless } from '../headless.ts';
import type { World } from '../world.ts';

export const CHAT = 'a';

/** What an act is told, and what it leaves for its test. */
export const notes = ({ folder }: Pick<World, 'folder'>) => ({
  /** The number of the change on the disk at which the process dies. */
  end: join(folder, 'end'),
  /** The changes until then, a line each. */
  changes: join(folder, 'changes'),
  /** What the user has done, a line each: the messages that left the composer, and the stops that were stored. */
  done: join(folder, 'done'),
});

/** All else is written beside its place, and changes nothing yet. */
const LANDS = /^(?:appendFile|rename)$/;
/** The links to the skills folder are made whenever the window has loaded, and belong to no turn. */
const OF_START = /skills\.partial$/;

async function openChat(world: World) {
  Object.assign(waits, { resumeAfterLoad: 5 });
  Object.assign(chatWaits, { drainAfterLoad: 20 });
  const { end, changes, done } = notes(world);
  const last = existsSync(end) ? Number(readFileSync(end, 'utf8')) : undefined;
  let count = Number.NaN;
  const fs = watchedFs(({ name, path }) => {
    if (Number.isNaN(count) || !LANDS.test(name) || OF_START.test(path)) return;
    appendFileSync(changes, `${name} ${path}\n`);
    if (count++ === last) process.kill(process.pid, 'SIGKILL');
  });
  const { api, context, runner, openChat } = await startHeadless(world, { fs });
  const { host, panel, write, stop } = await openChat(CHAT);
  const isAtWork = () => Boolean(panel.busy || panel._finalizing || panel._queueCommitting);
  return {
    api,
    isAtWork,
    /** From now on a change may be the last. */
    arm() {
      count = 0;
    },
    async write(text: string) {
      await write(text);
      appendFileSync(done, `${text}\n`);
    },
    async stop() {
      await stop();
      appendFileSync(done, '✕\n');
    },
    async rests() {
      while (isAtWork()) await pause(5);
      await context.stores.chats.convFlushedRef();
    },
    async answers() {
      const isOpen = () =>
        panel.queue.length > 0 || lastIsUnanswered(panel.history) || runner.tasks.sigueTieneMas(panel.history);
      while (isAtWork() || (isOpen() && !runner.stops.isUserStopped(host))) await pause(5);
      await context.stores.chats.convFlushedRef();
    },
  };
}

/** Waits until whatever a load starts has begun. */
const settles = () => pause(2 * chatWaits.drainAfterLoad);

const talkOf =
  (...messages: string[]): CrashAct =>
  async ({ world }) => {
    const { arm, write, answers } = await openChat(world);
    arm();
    for (const text of messages) await write(text);
    await answers();
    return true;
  };

export const talk = talkOf('uno', 'dos');

export const sayGoOn = talkOf('sigue');

export const goOn: CrashAct = async ({ world }) => {
  const { answers } = await openChat(world);
  await settles();
  await answers();
  return true;
};

export const stop: CrashAct = async ({ world }) => {
  const { api, arm, write, stop, rests } = await openChat(world);
  const works = new Promise<void>((resolve) => api.onProgress(({ summary }) => summary && resolve()));
  for (const text of ['uno', 'dos']) await write(text);
  await works;
  arm();
  await stop();
  await rests();
  return true;
};

/** Confirmed when nothing had begun before the user had it go on. */
export const continueAgain: CrashAct = async ({ world }) => {
  const { isAtWork, write, answers } = await openChat(world);
  await settles();
  const hasBegun = isAtWork();
  await write('sigue');
  await answers();
  return !hasBegun;
};
