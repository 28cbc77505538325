// The conversation store through its channels, without a browser, on a file of 100 MB.

import * as fs from 'node:fs';
import { systemClock } from '../../src/base/clock.ts';
import { keepHeapTight } from '../../src/base/main/heap.ts';
import { MiB } from '../../src/base/sizes.ts';
import { createBoardService } from '../../src/board/main/index.ts';
import type { ChatMessage, Conversation, HistoryChanges } from '../../src/conversations/records.ts';
import { zuvPaths } from '../../src/workspaces/main/index.ts';
import { testContext } from '../context.ts';
import { chatFile, storeOn } from '../conversations.ts';
import { put } from '../files.ts';
import type { Kit } from '../kit.ts';
import { useRoot } from '../profile.ts';
import { createWorld, type World } from '../world.ts';
import { besideLimit, type Figure, measure, median } from './figures.ts';
import { collectGarbage, megabytesInUse } from './memory.ts';

const LOADS = 5;
const SAVES = 9;
const PURGED_CARDS = 500;
/**
 * At 0.2 MB each, these make 79 MB; with the large chats of 1 and 20 MB the file comes to 100 MB.
 */
export const SMALL_CHATS = 395;
export const LARGE_CHATS = [
  { megabytes: 1, standstill: 50 },
  { megabytes: 20, standstill: 100 },
];

/**
 * Accents and emoji take more than one byte, and quotes, backslashes and line breaks must be
 * escaped in JSON, so reading and writing cost more than with plain letters.
 */
const TEXTS = [
  'Revisa la función de búsqueda y añade pruebas, por favor.',
  'sigue',
  'Hecho ✅ He corregido la paginación: el índice empezaba en uno y la última página quedaba vacía. '.repeat(5),
  `\`\`\`ts\n${'const name = path.split("/").at(-1);\nif (!/^\\w+$/.test(name)) throw new Error("bad name");\n'.repeat(12)}\`\`\``,
  '¿Y qué pasa si el disco está lleno? 🤔',
  'The build is green again. I moved the retry into the client and removed the duplicate timeout. '.repeat(4),
];

/**
 * Even numbers are the user's, odd ones the assistant's. As there are six texts, each text stays
 * with one role: message 7 is the assistant's "sigue (7)". The number makes every content
 * different.
 */
export function messageAt(n: number): ChatMessage {
  const common = { content: `${TEXTS[n % TEXTS.length]} (${n})`, ts: 1_760_000_000_000 + n };
  if (n % 2 === 0) return { role: 'user', ...common, _qid: `q${n}` };
  return { role: 'assistant', ...common, appRk: `chat|${n}`, appSummary: 'Paginación corregida' };
}

export function chatOfSize(id: string, megabytes: number): Conversation {
  const messages: ChatMessage[] = [];
  // The step runs after the push, so it weighs the message just added, plus one byte for a comma.
  // The size passes the goal by less than one message.
  for (let size = 0; size < megabytes * MiB; size += Buffer.byteLength(JSON.stringify(messages.at(-1))) + 1) {
    messages.push(messageAt(messages.length));
  }
  return { id, title: `Chat ${id}`, titleCustom: false, updatedAt: 1, folder: '/work', lastError: '', messages };
}

export function fillStore(world: World): void {
  useRoot({ world });
  // With purged cards, every save looks for their snapshots.
  const purgadas = Object.fromEntries(Array.from({ length: PURGED_CARDS }, (_, n) => [`card${n}`, 1]));
  put(zuvPaths(world.root).data, { 'kanban.json': JSON.stringify({ _zuvTgGen: 1, value: { boards: [], purgadas } }) });
  chatFile(world).put([
    ...Array.from({ length: SMALL_CHATS }, (_, n) => chatOfSize(`small${n}`, 0.2)),
    ...LARGE_CHATS.map(({ megabytes }) => chatOfSize(`large${megabytes}`, megabytes)),
  ]);
}

/**
 * Makes a new context and store over the files that are already there. benchLoad calls it for
 * every load, so that none starts from a store already in use.
 */
function start(world: World) {
  const context = testContext({ world, services: { clock: systemClock } });
  return { context, ...storeOn(context, createBoardService(context).purgeFilter) };
}

type Started = ReturnType<typeof start>;

/** Told as the page does it, by what is new since the list that it has loaded. */
async function saveOneMore({ context, store, ask }: Started, id: string, how: 'plain' | 'verified') {
  const stored = await ask('conv:get', id, 'loaded');
  // The history grows by one with each save, so its length gives an id that is not used yet. The
  // verified save also sends the message in its queue.
  const added = { ...messageAt(stored.length), _qid: `added${stored.length}` };
  // The pair stands for the stretch of the loaded list that stays. With 100 stored messages the
  // parts are [0, 100] and then the new message.
  const changes: HistoryChanges = { since: 'loaded', parts: [[0, stored.length], added] };
  const patch = { id, updatedAt: Date.now(), changes };
  return measure(async () => {
    const answer = await (how === 'plain'
      ? context.invoke('conv:upsert', patch)
      : context.invoke('conv:upsert-sync', { ...patch, verifyQueue: [added] }));
    // Waiting here, inside the measured work, makes the time cover the flush and not just the
    // answer.
    await store.convFlushedRef();
    // A save that failed early could look fast, so it ends the run instead of giving a figure.
    if (!(answer as { ok: boolean }).ok || store.convWriteFailed()) throw new Error(`A ${how} save failed.`);
  });
}

/**
 * The bare steps of a durable replacement: sync before the rename puts the content on disk before
 * the name points to it, and a temporary file in the same folder keeps the rename within one file
 * system.
 */
async function writeBare(file: string, bytes: Buffer): Promise<void> {
  const handle = await fs.promises.open(`${file}.tmp`, 'w');
  await handle.write(bytes);
  await handle.sync();
  await handle.close();
  await fs.promises.rename(`${file}.tmp`, file);
}

async function benchLoad(world: World): Promise<Figure> {
  const times = { ours: [] as number[], bare: [] as number[] };
  const loads = {
    ours: () => start(world).ask('conv:load'),
    bare: () => JSON.parse(fs.readFileSync(chatFile(world).path).toString()),
  };
  for (let round = 0; round < LOADS; round++) {
    for (const who of ['bare', 'ours'] as const) {
      // Otherwise a load could pay for the garbage of the one before it. Taking turns lets both
      // kinds meet much the same state of the machine.
      await collectGarbage();
      times[who].push((await measure(loads[who])).time);
    }
  }
  const yardstick = { name: 'read and parse', value: median(times.bare) };
  return { name: 'load', unit: 'ms', value: median(times.ours), yardstick, aim: 1.3 };
}

async function benchSaves(started: Started, { megabytes, standstill }: (typeof LARGE_CHATS)[number]) {
  const { path } = chatFile(started.context.world);
  const bytes = fs.readFileSync(path);
  const times = { bare: [] as number[], plain: [] as number[], verified: [] as number[] };
  let longest = 0;
  for (let round = 0; round < SAVES; round++) {
    times.bare.push((await measure(() => writeBare(`${path}-bare`, bytes))).time);
    for (const how of ['plain', 'verified'] as const) {
      const save = await saveOneMore(started, `large${megabytes}`, how);
      times[how].push(save.time);
      longest = Math.max(longest, save.standstill);
    }
  }
  const chat = `chat of ${megabytes} MB`;
  const beside = { unit: 'ms', yardstick: { name: 'write, flush, rename', value: median(times.bare) } };
  return [
    { name: `plain save, ${chat}`, value: median(times.plain), aim: 1.5, ...beside },
    { name: `verified save, ${chat}`, value: median(times.verified), aim: 3, ...beside },
    besideLimit(`worst standstill, ${chat}`, longest, standstill),
  ];
}

export async function benchConversations(kit: Kit): Promise<Figure[]> {
  keepHeapTight();
  const world = createWorld(kit);
  fillStore(world);
  // Taken after the file is written but before the store starts, so the difference is what the
  // loaded store holds after its first save.
  const before = await megabytesInUse();
  const started = start(world);
  await started.ask('conv:load');
  const first = await saveOneMore(started, 'large1', 'verified');
  const memory = (await megabytesInUse()) - before;
  const size = fs.statSync(chatFile(world).path).size / MiB;

  const saves: Figure[] = [];
  for (const chat of LARGE_CHATS) saves.push(...(await benchSaves(started, chat)));
  const search = await measure(() => started.ask('conv:search', 'Última página'));
  // The load is measured after the saves, so it reads the file with their added messages. Its
  // yardstick serves the first save and the search as well.
  const load = await benchLoad(world);
  return [
    load,
    { name: 'memory', unit: 'MB', value: memory, yardstick: { name: 'size of the file', value: size } },
    { name: 'first save after a load', unit: 'ms', value: first.time, yardstick: load.yardstick },
    besideLimit('worst standstill, first save', first.standstill, 50),
    ...saves,
    { name: 'search over all chats', unit: 'ms', value: search.time, yardstick: load.yardstick },
    besideLimit('worst standstill, search', search.standstill, 50),
  ];
}
