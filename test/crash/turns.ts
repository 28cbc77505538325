// A user who writes three messages in a row, and the next start of the application, which goes on with what is left.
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
export const MESSAGES = ['uno', 'dos', 'tres'];

/** What a run of `talk` leaves for its test, and what it is told. */
export const notes = ({ folder }: Pick<World, 'folder'>) => ({
  /** The file operations, a line each. */
  operations: join(folder, 'operations'),
  /** The messages that have left the composer, a line each. */
  written: join(folder, 'written'),
  /** At which operation the process dies, if at any. */
  end: join(folder, 'end'),
});

async function openChat({ world }: { world: World }, see?: (operation: FileOperation) => void) {
  Object.assign(waits, { resumeAfterLoad: 5 });
  Object.assign(chatWaits, { drainAfterLoad: 20 });
  const app = await startHeadless(world, see && { fs: watchedFs(see) });
  const { panel, ...chat } = await app.openChat(CHAT);
  async function answered(): Promise<void> {
    const isAtWork = () => panel.busy || panel._finalizing || panel._queueCommitting || panel.queue.length > 0;
    while (isAtWork() || chat.texts().length % 2) await pause(5);
    await app.context.stores.chats.convFlushedRef();
  }
  return { ...chat, answered };
}

/** What stands on the disk changes with these alone: all else is written beside its place first. */
const LANDS = /^(?:appendFile|rename)$/;

export const talk: CrashAct = async (context) => {
  const { operations, written, end } = notes(context.world);
  const last = existsSync(end) ? Number(readFileSync(end, 'utf8')) : Number.POSITIVE_INFINITY;
  let count = -1;
  const { write, answered } = await openChat(context, ({ name, path }) => {
    if (count < 0 || !LANDS.test(name)) return;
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

export const goOn: CrashAct = async (context) => {
  await (await openChat(context)).answered();
  return true;
};
