// The trash over both real stores.
import { readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { startStores } from '../../../../test/crash/purge.ts';
import { crashMatrix } from '../../../../test/crash.ts';
import { applicationOf, currentKit } from '../../../../test/kit.ts';
import { useRoot } from '../../../../test/profile.ts';
import { cardMessage, cardsIn, replaceBoard, saveBoard } from '../../../../test/trash.ts';
import { createWorld, type World } from '../../../../test/world.ts';
import { zuvPaths } from '../../../workspaces/main/index.ts';
import { cascara } from '../../purge/husk.ts';

const json = JSON.stringify;

/** The user has pasted the card's snapshot into a message of their own. */
const PASTED = { role: 'user', content: json(cardMessage('gone')) };

/**
 * The card sits once in a message and once inside `queue`, which is JSON kept as a string. Its odd
 * spaces and the accented title must survive, since the file is compared as text.
 */
function chatsWith(message: object) {
  return [
    { id: 'c1', title: 'Ñandú', messages: [cardMessage('live'), message, PASTED] },
    { id: 'c2', messages: [], queue: ` [ ${json(message)} ]` },
  ];
}

const BEFORE = chatsWith(cardMessage('gone'));
/**
 * Only the snapshot changes: the rest of the message and the pasted copy stay as they were. A key
 * that the spread already brought keeps its place when overwritten, which matters for a comparison
 * of text.
 */
const AFTER = chatsWith({ ...cardMessage('gone'), kbCardSnap: cascara({}) });

const storedChats = ({ root }: World) => readFileSync(zuvPaths(root).conv, 'utf8');

/**
 * The tombstone dates from 1000 ms after the epoch, so it has long expired and the first pass can
 * purge the card.
 */
function prepare(world = createWorld()): World {
  useRoot({ world });
  writeFileSync(zuvPaths(world.root).conv, json(BEFORE));
  replaceBoard(world, 1, { cards: ['live'], tombstones: { gone: 1000 } });
  return world;
}

/**
 * A second call on the same world stands for a restart: the files remain, while the stores and
 * what they remember are new.
 */
function start(world: World) {
  const context = testContext({ world });
  useRoot(context);
  return { ...context, chats: startStores(context) };
}

test('a purged card stays out of the file, whatever older copy a page saves, in this run and the next', async () => {
  const world = prepare();
  const first = start(world);
  expect(await first.invoke('kb:purge')).toMatchObject({ ids: ['gone'] });
  expect(storedChats(world)).toBe(json(AFTER));
  // The page's confirmation: the tombstone is gone, and from here the register alone tells that
  // the card was purged.
  await saveBoard(first, { cards: ['live'], purgadas: { gone: 1 } });

  // The runs are functions so that the second one starts only after the first has saved its old
  // copies.
  for (const run of [() => first, () => start(world)]) {
    const { invoke, chats } = run();
    for (const chat of structuredClone(BEFORE)) await invoke('conv:upsert', chat);
    await chats.convFlushedRef();
    expect(storedChats(world)).toBe(json(AFTER));
  }
});

test('a chat that is saved before anybody has read the board brings no purged card back', async () => {
  const world = prepare();
  writeFileSync(zuvPaths(world.root).conv, json(AFTER));
  replaceBoard(world, 2, { cards: ['live'], purgadas: { gone: 1 } });
  const context = testContext({ world });
  useRoot(context);
  // The board has its thread, so it answers later.
  const { folders } = context.services;
  Object.assign(folders, { application: applicationOf(currentKit()) });
  const chats = startStores(context);
  for (const chat of structuredClone(BEFORE)) await context.invoke('conv:upsert-sync', chat);
  // Checked before any flush is awaited: the synchronous save itself must already have written the
  // husk.
  expect(storedChats(world)).toBe(json(AFTER));
  await chats.convFlushedRef();
});

test('a restored conversation file is emptied through the register', async () => {
  const world = prepare();
  replaceBoard(world, 2, { cards: ['live'], purgadas: { gone: 1 } });
  // Without a tombstone there is nothing to confirm, so `ids` stays empty and the card is reported
  // under `registro`.
  expect(await start(world).invoke('kb:purge')).toMatchObject({ ids: [], registro: ['gone'] });
  expect(storedChats(world)).toBe(json(AFTER));
});

test('a conversation file that cannot be understood blocks the purge and is left alone', async () => {
  const world = prepare();
  // The opening bracket becomes a brace and the last 40 characters are cut, so the text cannot be
  // parsed, yet still holds conversations worth keeping.
  const broken = `}${json(BEFORE).slice(1, -40)}`;
  writeFileSync(zuvPaths(world.root).conv, broken);
  expect(await start(world).invoke('kb:purge')).toMatchObject({ ids: [], bloqueada: true });
  expect(storedChats(world)).toBe(broken);
});

test('a user without a single chat gets the trash emptied too', async () => {
  const world = createWorld();
  const context = start(world);
  await saveBoard(context, { tombstones: { gone: 1000 } });
  expect(await context.invoke('kb:purge')).toMatchObject({ ids: ['gone'] });
  // `readFileSync` throws on a missing file, so this also demands that a conversation file exists
  // after the pass.
  expect(cardsIn(storedChats(world))).toEqual([]);
});

test('a pass that fails or dies anywhere reports nothing that is still in the file, and the next one finishes', async () => {
  await crashMatrix({
    script: 'purge',
    act: 'purgeTrash',
    prepare,
    async check(world, { confirmed }) {
      // A confirmed purge must already be in the file. Without confirmation either text will do,
      // but never a mixture or a truncated file.
      expect(confirmed ? [json(AFTER)] : [json(BEFORE), json(AFTER)]).toContain(storedChats(world));
      // The id is reported even if the file was emptied before the crash: the tombstone is still
      // on the board, and the confirmed marks live only in memory.
      expect(await start(world).invoke('kb:purge')).toMatchObject({ ids: ['gone'] });
      expect(storedChats(world)).toBe(json(AFTER));
    },
  });
}, 300_000);
