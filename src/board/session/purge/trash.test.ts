// The two days of a deleted card, with the main process's own store and passes, and the page's session.
import { expect, test, vi } from 'vitest';
import { boardFolder, type PageOptions } from '../../../../test/board-session.ts';
import { memoryStorage } from '../../../../test/runner.ts';
import { startBoard } from '../../../../test/trash.ts';
import { HOUR } from '../../../base/durations.ts';
import type { Api } from '../../../bridge/api.ts';
import type { Conversation } from '../../../conversations/records.ts';
import { cascara } from '../../purge/husk.ts';
import type { KanbanCard } from '../../records.ts';

/**
 * The words of a card as a chat message carries them: 'Secret' gives the content `<p>Secret</p>`.
 * The title is in all three fields, so a purge that cleared just one would still leave it behind.
 */
const snapshotOf = ({ title }: KanbanCard) => ({ title, content: `<p>${title}</p>`, agentTitle: title });

/**
 * The main process and the pages run on one clock, so one advance moves both. The storage is made
 * once, outside `start`, so that a second `start` behaves like a restart that finds what the first
 * page left.
 */
function openTrash() {
  const { clock, openPage } = boardFolder();
  const main = startBoard({ services: { clock } });
  const storage = memoryStorage();
  // Cloning stands for the border between processes: neither side may see a change through an
  // object that it shares with the other.
  const copy = <T>(value: T): T => structuredClone(value);
  const call = (channel: string) => (request?: unknown) => copy(main.callNow(channel, request)) as never;
  const api = {
    kbLoadSync: call('kb:load-sync'),
    kbSaveSync: call('kb:save-sync'),
    kbSave: (request) => main.invoke('kb:save', request) as never,
    kbRecuerdoSave: call('kb:recuerdo-save'),
    kbRecuerdoLoad: call('kb:recuerdo-load'),
  } satisfies Partial<Api>;

  /** Its chats are those that the store has now. */
  function start(options: PageOptions = {}) {
    // The page's chats are a separate copy, so the purge has to reach them through the report and
    // not through `main.list`.
    const inMemory = copy(main.list);
    const page = openPage({
      api,
      storage,
      chats: { areLoaded: () => true, inMemory: () => inMemory, save: () => true, redrawPurged: vi.fn() },
      ...options,
    });
    // A later `start` replaces this handler, so reports go to the page that was opened last.
    main.window.send.mockImplementation((_channel, report) => page.session.applyPurgeReport(copy(report) as never));
    return { ...page, inMemory };
  }

  return { main, clock, storage, start };
}

type Page = ReturnType<ReturnType<typeof openTrash>['start']>;

function deleteCard({ session, state, takeAway }: Page, title: string): KanbanCard {
  // Must be read before `takeAway`, because this text is the board, with the card still on it,
  // that undo can return to.
  const antes = JSON.stringify(session.live.KB);
  const card = takeAway(title);
  session.kbEntierra({
    ids: [card.id],
    antes,
    undoAntes: [...state.kbUndo],
    retirados: { tarjetas: { [card.id]: card } },
  });
  return card;
}

test('after two days a deleted card is gone from chats, memory and undo, and nothing brings it back', async () => {
  const { main, clock, storage, start } = openTrash();
  const page = start();
  const [gone, kept] = page.add(['Secret', 'Kept']) as [KanbanCard, KanbanCard];
  await clock.advance(5000);
  page.rename('Kept', 'Still there');
  await clock.advance(5000);
  // Taken while the card is still on the board. It is put back at the end, to start a page from a
  // copy older than the deletion.
  const oldCache = storage.getItem('kanban') ?? '';
  const kbCardSnaps = { [gone.id]: snapshotOf(gone), [kept.id]: snapshotOf(kept) };
  const chat: Conversation = { id: 'chat', messages: [{ role: 'user', content: 'Do these', kbCardSnaps }] };
  // Each side gets its own clone, and `chat` stays apart as the expected value.
  main.list.push(structuredClone(chat));
  page.inMemory.push(structuredClone(chat));
  // A reference into the page's own message, held across the purge. It is later expected to equal
  // the husk, so the snapshot must be emptied in place; swapping in a new object would leave the
  // words here.
  const embedded = page.inMemory[0]?.messages?.[0]?.kbCardSnaps?.[gone.id];

  deleteCard(page, 'Secret');
  // One second short of 48 hours nothing may be gone yet, neither from the chats nor from undo.
  await clock.advance(48 * HOUR - 1000);
  expect([main.list, page.inMemory, page.state.kbUndo.join().includes('Secret')]).toEqual([[chat], [chat], true]);

  await clock.advance(HOUR);
  // `chat` holds this same object, so the change turns the expected value into the purged form: a
  // husk for the deleted card, and the other snapshot untouched.
  kbCardSnaps[gone.id] = cascara({}) as (typeof kbCardSnaps)[string];
  expect([main.list, page.inMemory, embedded]).toEqual([[chat], [chat], cascara({})]);
  // The tombstone has given way to an entry in `purgadas` under the same id.
  expect(main.callNow('kb:load-sync')).toMatchObject({
    value: { tombstones: {}, purgadas: { [gone.id]: expect.any(Number) } },
  });

  expect(page.state.kbUndo.join()).not.toContain('Secret');
  // Nobody loses words because a card cannot come back.
  expect([page.session.kbUndoLast(), page.titles(), page.toasts.at(-1)]).toEqual([
    true,
    'Still there',
    'Lo que borraste ya no está en la papelera',
  ]);
  while (page.session.kbUndoLast()) expect(page.titles()).not.toContain('Secret');
  storage.setItem('kanban', oldCache);
  const restarted = start();
  // The check comes before the first undo, so the board as it was loaded is tested too, and then
  // the result of each step.
  do expect(restarted.titles()).not.toContain('Secret');
  while (restarted.session.kbUndoLast());
});

test('a card that was put back in time outlives the purge of what it was, and every step', async () => {
  const { main, clock, start } = openTrash();
  const page = start();
  page.add(['Kept']);
  await clock.advance(5000);
  const [former] = page.add(['Back']) as [KanbanCard];
  await clock.advance(5000);
  page.rename('Kept', 'Still there');
  await clock.advance(5000);
  deleteCard(page, 'Back');
  // Undone at once, long before the two days are over. What follows expects both that the former
  // id is purged and that the title is still on the board.
  page.session.kbUndoLast();
  // This message names one card through `kbCard` and `kbCardSnap`, where the other test uses the
  // map `kbCardSnaps`.
  const chat: Conversation = { id: 'chat', messages: [{ role: 'user', content: '', kbCard: former.id }] };
  Object.assign(chat.messages?.[0] ?? {}, { kbCardSnap: snapshotOf(former) });
  main.list.push(chat);
  await clock.advance(50 * HOUR);
  expect(main.callNow('kb:load-sync')).toMatchObject({ value: { purgadas: { [former.id]: expect.any(Number) } } });
  expect(JSON.stringify(main.list)).not.toContain('Back');
  do expect(page.titles()).toContain('Back');
  while (page.session.kbUndoLast());
});
