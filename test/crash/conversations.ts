/*
 * Acts that save, delete and load chats through a conversation store while file operations fail or
 * the process dies. Those that change a chat under the matrix load first and arm afterwards, so
 * that the loading is not counted; the two loading acts arm before `conv:load`. The last act never
 * arms and goes on until it is killed or a save fails.
 */
import { writeSync } from 'node:fs';
import { join } from 'node:path';
import { deletionsFile } from '../../src/conversations/main/deleted-chats.ts';
import { dataRoot, noteRootMoved } from '../../src/workspaces/main/index.ts';
import { chatOf, said, storeOn } from '../conversations.ts';
import type { CrashAct } from '../crash.ts';

type Opened = ReturnType<typeof storeOn>;

const NEW = chatOf('a', 'old', 'new');

function afterLoad(act: (opened: Opened) => Promise<boolean>, ZUV_WEB_MODE = false): CrashAct {
  return async (context, arm) => {
    const opened = storeOn({ ...context, modes: { ...context.modes, ZUV_WEB_MODE } });
    await opened.ask('conv:load');
    arm();
    return act(opened);
  };
}

async function landed({ store }: Opened): Promise<boolean> {
  // The flush is awaited before the two flags are read, because they could miss a write that is
  // still under way.
  await store.convFlushedRef();
  return !store.convWriteFailed() && !store.isReadOnly();
}

const verified = async ({ ask }: Opened) => (await ask('conv:upsert-sync', NEW)).ok;

export const save = afterLoad(async (opened) => {
  await opened.ask('conv:upsert', NEW);
  return landed(opened);
});

export const verifiedSave = afterLoad(verified);

export const verifiedWebSave = afterLoad(verified, true);

export const verifiedDelete = afterLoad(async ({ ask }) => (await ask('conv:delete-sync', 'a')).ok);

/** Another program has written the file, and knows of a deletion. */
export const saveOverForeign: CrashAct = async (context, arm) => {
  const opened = storeOn(context);
  await opened.ask('conv:load');
  const { fs } = context.services;
  const file = String(dataRoot.convFile);
  // Written after the store has loaded, so its next save meets a file it has not seen, and before
  // `arm()`, so these writes are not counted.
  fs.writeFileSync(file, JSON.stringify([chatOf('a', 'old'), chatOf('foreign')]));
  fs.writeFileSync(deletionsFile(file), JSON.stringify({ b: { at: Date.now(), upTo: 0 } }));
  arm();
  return verified(opened);
};

/** Saves while the file cannot be read. */
export const saveAside: CrashAct = afterLoad(verified);

export const load: CrashAct = async (context, arm) => {
  const opened = storeOn(context);
  arm();
  await opened.ask('conv:load');
  return landed(opened);
};

export const loadMoved: CrashAct = (context, arm) => {
  // Set before `load` runs, which opens the store and only then arms, so this preparation cannot
  // be made to fail.
  dataRoot.zuvRootMovedConv = join(context.world.home, 'Before');
  noteRootMoved(context, dataRoot.zuvRootMovedConv);
  return load(context, arm);
};

/** Three chats grow at once, and each confirmed message is printed as a line. */
export const keepSaving: CrashAct = async (context) => {
  const { ask } = storeOn(context);
  await ask('conv:load');
  async function grow(id: string): Promise<never> {
    const messages = [...(await ask('conv:get', id))];
    for (;;) {
      // With one message loaded in chat `a` and process 4242 this gives `a-4242-1`; the push then
      // makes the next one end in 2.
      const _qid = `${id}-${process.pid}-${messages.length}`;
      const message = said(`añadido ✅ ${'x'.repeat(300)}`, { _qid });
      messages.push(message);
      await ask('conv:upsert', { id, messages });
      const { ok } = await ask('conv:upsert-sync', { id, messages, verifyQueue: [message] });
      if (!ok) throw new Error(`${_qid} was refused`);
      // Printed only after `ok`, and synchronously, so the line is out before the next save
      // starts.
      writeSync(1, `${_qid}\n`);
    }
  }
  // `grow` never returns, so the race can end only by a rejection, with the first chat that fails.
  return Promise.race(['a', 'b', 'c'].map(grow));
};
