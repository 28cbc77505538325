/*
 * Runs the board store in its worker thread and checks what the main process and a page get back
 * from it. Most tests go through the channels of a started board, where `startThreaded` passes
 * each answer through the page's encoding. The later ones call `openThread` directly, so that they
 * can decide when the folder is there or which script the thread runs. Several start calls without
 * awaiting them, because the queue in front of the thread is what they test.
 */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { withoutLineage } from '../../../../test/board-store.ts';
import { testServices } from '../../../../test/context.ts';
import { applicationOf, currentKit } from '../../../../test/kit.ts';
import { randomFrom } from '../../../../test/random.ts';
import { boardWith, cardMessage, cardsIn, replaceBoard, startBoard } from '../../../../test/trash.ts';
import { createWorld } from '../../../../test/world.ts';
import type { Api } from '../../../bridge/api.ts';
import { decode, encode } from '../../../shell/values.ts';
import { dataRoot, zuvPaths } from '../../../workspaces/main/index.ts';
import { storeOver } from '../../page/store.ts';
import { openThread } from './client.ts';

/**
 * Each round has a quote and a backslash, which JSON escapes, a two-byte letter and a surrogate
 * pair. That makes 250,000 UTF-16 units but 400,000 bytes of UTF-8, so a mix-up of the two lengths
 * would show.
 */
const LONG = '"\\ñ🙂'.repeat(50_000);

const SCRIPT = join(applicationOf(currentKit()), 'board-store.cjs');

function startThreaded() {
  const world = createWorld();
  const { folders } = testServices(world);
  // The application folder is replaced so that the board finds the thread's script in the kit. The
  // other folders stay those of the test world.
  const board = startBoard({ world, services: { folders: { ...folders, application: applicationOf(currentKit()) } } });
  /** What the page gets of an answer. */
  const asPage = async (answer: unknown) => decode(encode(await answer)) as Record<string, unknown>;
  return {
    ...board,
    // The thread hands large values over as encoded text, so an answer has to be decoded before a
    // test can look into it.
    call: (channel: string, ...args: unknown[]) => asPage(board.call(channel, ...args)),
    invoke: (channel: string, ...args: unknown[]) => asPage(board.invoke(channel, ...args)),
  };
}

const long = { boards: [{ id: 'b1', cards: { k1: { id: 'k1', content: LONG } } }] };

test('calls are carried out in their order, and what they carry arrives whole both ways', async () => {
  const { call, invoke, service, world } = startThreaded();
  // None of these four calls is awaited before the next one is made. Their order on the disk is
  // that of the queue alone.
  const saving = invoke('kb:save', { value: new TextEncoder().encode(JSON.stringify(long)) });
  // It names no base generation and comes second, so it must lose to the long board and bring that
  // board back as a conflict.
  const late = call('kb:save-sync', { value: JSON.stringify(boardWith({})) });
  const layout = call('ui:save-sync', { keys: { workspaces: '[{"id":"w1"}]' } });
  const photo = call('kb:recuerdo-save', { json: new TextEncoder().encode(LONG) });
  await service.settled();
  expect(JSON.parse(readFileSync(join(zuvPaths(world.root).data, 'kanban.json'), 'utf8')).value).toMatchObject(long);
  expect(await saving).toMatchObject({ ok: true, gen: 1 });
  expect(await late).toMatchObject({ conflict: true, gen: 1, value: long });
  // The layout counts its own generations, so it is at 1 although a board was saved before it.
  expect(await layout).toMatchObject({ ok: true, gen: 1 });
  expect([await photo, await call('kb:recuerdo-load')]).toMatchObject([{ ok: true }, { json: LONG }]);
  expect(await call('kb:load-sync')).toMatchObject({ ok: true, gen: 1, value: long });
});

test('a large board arrives as the page has it, whatever has changed', async () => {
  const { invoke, world } = startThreaded();
  // The length of each request as the page sends it, which shows whether it told changes or the
  // whole text.
  const sizes: number[] = [];
  function openPage() {
    const kbSave: Api['kbSave'] = (request) => {
      const sent = encode(request);
      sizes.push(sent.text.length);
      return invoke('kb:save', decode(sent)) as never;
    };
    return storeOver({ kbSave } as Api);
  }
  const [page, other] = [openPage(), openPage()];

  const { below } = randomFrom(7);
  // The characters take one, two or more UTF-16 units, and some are escaped in JSON. Changes can
  // thus begin or end next to any of these.
  const character = () => ['a', 'ñ', '🙂', '👩🏽‍💻', '"', '\\', '\n', '\0', `${below(1e9)}`][below(9)];
  const card = (id: string, length: number) => ({ id, content: Array.from({ length }, character).join('') });
  const cards = Array.from({ length: 160 }, (_, n) => card(`k${n}`, 700));

  for (let gen = 0; gen < 30; gen++) {
    // One is added, deleted or replaced. The order and the trash follow.
    const added = below(3) === 0 ? [] : [card(`n${gen}`, below(900))];
    // With nothing added one card is deleted. With one added, `below(2)` gives 0 for an insertion
    // or 1 for a replacement at the same place.
    const removed = cards.splice(below(cards.length), added.length === 0 ? 1 : below(2), ...added);
    const board = {
      id: 'b1',
      cards: Object.fromEntries(cards.map((one) => [one.id, one])),
      order: cards.map(({ id }) => id),
    };
    const tombstones = Object.fromEntries(removed.map(({ id }) => [id, 1]));
    const value = JSON.stringify({ rev: gen, docId: 'd1', boards: [board], tombstones });
    // The store keeps one text, so this page's next save has to come whole.
    const answer = await (gen % 10 === 9 ? other : page).kbSave({ baseGen: gen, value });
    // Each round builds on the generation of the one before, so a single refused or doubled save
    // would upset all that follow.
    expect(answer).toMatchObject({ ok: true, gen: gen + 1 });
    // The same text on the same base is answered again and not saved again: the generation stays
    // 6, which the next round relies on.
    if (gen === 5) expect(await page.kbSave({ baseGen: gen, value })).toEqual(answer);
    const stored = readFileSync(join(zuvPaths(world.root).data, 'kanban.json'), 'utf8');
    // The text must match character by character, with key order and escapes. Comparing to a
    // boolean keeps a failure from printing two huge texts.
    expect(withoutLineage(stored) === `{"_zuvTgGen":${gen + 1},"value":${value}}`).toBe(true);
  }
  // Mostly a few stretches of these 400,000 characters.
  expect(sizes.sort((a, b) => a - b)[20]).toBeLessThan(100_000);
});

test('the main process knows which cards are purged, also by another program', async () => {
  const { call, service, world } = startThreaded();
  async function survivors(): Promise<string[]> {
    const chat = { id: 'c1', messages: [cardMessage('k1'), cardMessage('k2')] };
    const filter = await service.purgeFilter.current();
    // The filter changes the chat in place. Without a filter both cards would survive.
    filter?.(chat);
    return cardsIn(JSON.stringify(chat));
  }
  await call('kb:save-sync', { value: JSON.stringify(boardWith({ cards: ['k2'], purgadas: { k1: 1 } })) });
  expect(await survivors()).toEqual(['k2']);
  replaceBoard(world, 9, { purgadas: { k1: 1, k2: 1 } });
  // The main process learns of a foreign write with some delay, so the question is repeated until
  // the answer fits.
  await vi.waitFor(async () => expect(await survivors()).toEqual([]), 10_000);
});

test('while the root goes away nobody hears of an empty board', async () => {
  const { invoke, world } = startThreaded();
  writeFileSync(join(zuvPaths(world.root).data, 'root-id'), 'own');
  dataRoot.rootId = 'own';
  const first = invoke('kb:save', { value: JSON.stringify(long) });
  const second = invoke('kb:save', { baseGen: 1, value: JSON.stringify(long) });
  // Attached before the `await` below, so the root is moved as soon as the first answer is there,
  // with the second save already asked for.
  void first.then(() => renameSync(world.root, `${world.root} elsewhere`));
  expect(await first).toMatchObject({ ok: true });
  expect(await second).toEqual({ ok: false, pending: true });
});

test('a board that was read while its folder went away is told once it is back', async () => {
  const world = createWorld();
  mkdirSync(zuvPaths(world.root).data, { recursive: true });
  replaceBoard(world, 1, { purgadas: { k1: 1 } });
  const onDeath = vi.fn();
  const { ask } = openThread(SCRIPT, { dir: zuvPaths(world.root).data }, onDeath);
  // `openThread` asks twice for each question, before it and after the reply. The first question
  // thus finds the folder there and then gone, and later ones find it there.
  const isThere = vi
    .fn(() => true)
    .mockReturnValueOnce(true)
    .mockReturnValueOnce(false);
  expect(await ask(isThere, 'look', [true])).toBeUndefined();
  // An outline comes along only when the board is news to the store. Getting it here shows that a
  // new thread answered, since the old one had told it already.
  expect(await ask(isThere, 'look', [true])).toMatchObject({ answer: true, outline: { purgadas: { k1: true } } });
  // Ending a thread on purpose marks it as over first, so its exit does not count as a death.
  expect(onDeath).not.toHaveBeenCalled();
});

test('a layout that was written just before its folder went away stays the one that the page goes on from', async () => {
  const { folder } = createWorld();
  const { ask } = openThread(SCRIPT, { dir: folder }, () => {});
  const isThere = vi
    .fn(() => true)
    .mockReturnValueOnce(true)
    .mockReturnValueOnce(false);
  const save = (baseGen: number) =>
    ask(isThere, 'saveUi', [{ baseGen, keys: { workspaces: `[{"id":"w${baseGen}"}]` } }]);
  // The answer gets through although the folder is gone by then. `toEqual` also rules out an
  // outline beside it.
  expect(await save(0)).toEqual({ answer: expect.objectContaining({ ok: true, gen: 1 }) });
  // A new thread reads generation 1 from the disk and accepts a save built on it.
  expect(await save(1)).toMatchObject({ answer: { ok: true, gen: 2 } });
});

test('a thread that dies fails its own question alone', async () => {
  const folder = createWorld().folder;
  // The mark tells the starts apart: without it the script dies at its first message, with it the
  // real store is loaded. Inside a worker, `process.exit` ends just that thread.
  const [script, mark] = [join(folder, 'mortal.cjs'), join(folder, 'has-died')];
  // Dies of its first question, and is the real one from the next start on.
  writeFileSync(
    script,
    `const fs = require('node:fs');
    if (fs.existsSync(${JSON.stringify(mark)})) require(${JSON.stringify(SCRIPT)});
    else require('node:worker_threads').parentPort.on('message', () => {
      fs.writeFileSync(${JSON.stringify(mark)}, '');
      process.exit();
    });`,
  );
  const dir = join(folder, '.zuv');
  mkdirSync(dir);
  const onDeath = vi.fn();
  const { ask } = openThread(script, { dir }, onDeath);
  const save = () => ask(() => true, 'save', [{ value: JSON.stringify(boardWith({ cards: ['k1'] })) }]);
  // Both are queued before the first one fails. Generation 1 for the second shows that the lost
  // save wrote nothing and that the queue went on after the rejection.
  const [lost, landed] = await Promise.allSettled([save(), save()]);
  expect(lost).toMatchObject({ status: 'rejected' });
  expect(landed).toMatchObject({ status: 'fulfilled', value: { answer: { ok: true, gen: 1 } } });
  expect(onDeath).toHaveBeenCalledOnce();
});
