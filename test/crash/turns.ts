// A user who writes twice in a row, and the next start of the application, which goes on with what is left.
import { appendFileSync, existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { waits as chatWaits } from '../../src/conversations/waits.ts';
import { waits } from '../../src/turns/waits.ts';
import type { CrashAct } from '../crash.ts';
import { type FileOperation, watchedFs } from '../faults.ts';
import { startHeadless } from '../headless.ts';
import type { World } from '../world.ts';

export const CHAT = 'a';
export const MESSAGES = ['uno', 'dos'];

/** What `talk` is told, and what it leaves for its test. */
export const notes = ({ folder }: Pick<World, 'folder'>) => ({
  /** The number of the operation at which the process dies. */
  end: join(folder, 'end'),
  /** The operations before that, and that one, a line each. */
  operations: join(folder, 'operations'),
  /** The messages that have left the composer, a line each. */
  written: join(folder, 'written'),
});

/** All else is written beside its place, and changes nothing yet. */
const LANDS = /^(?:appendFile|rename)$/;

async function openChat(world: World, see: (operation: FileOperation) => void = () => {}) {
  Object.assign(waits, { resumeAfterLoad: 5 });
  Object.assign(chatWaits, { drainAfterLoad: 20 });
  const app = await startHeadless(world, { fs: watchedFs(see) });
  const { panel, texts, write } = await app.openChat(CHAT);
  const isAtWork = () => panel.busy || panel._finalizing || panel._queueCommitting || panel.queue.length > 0;
  return {
    write,
    async answered() {
      while (isAtWork() || texts().length % 2) await pause(5);
      await app.context.stores.chats.convFlushedRef();
    },
  };
}

export const talk: CrashAct = async ({ world }) => {
  const { end, operations, written } = notes(world);
  const last = existsSync(end) ? Number(readFileSync(end, 'utf8')) : undefined;
  let count = Number.NaN;
  const { write, answered } = await openChat(world, ({ name, path }) => {
    if (Number.isNaN(count) || !LANDS.test(name)) return;
    appendFileSync(operations, `${name} ${path}\n`);
    if (count++ === last) process.kill(process.pid, 'SIGKILL');
  });
  count = 0;
  for (const text of MESSAGES) {
    await write(text);
    appendFileSync(written, `${text}\n`);
  }
  await answered();
  return true;
};

export const goOn: CrashAct = async ({ world }) => {
  const { answered } = await openChat(world);
  // Whatever a load starts has begun by then.
  await pause(2 * chatWaits.drainAfterLoad);
  await answered();
  return true;
};
