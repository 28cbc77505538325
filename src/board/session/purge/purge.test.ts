/*
 * Purges cards on pages that share a test folder and clock, then compares the chats in memory,
 * page storage, the board and the disk. openPage starts with one message for each of gone, again
 * and live, held both in memory and in storage. Many tests bury cards by setting tombstones
 * straight on the live board, call the purge and look for husks where snapshots were. Saves are
 * timed, so a test advances the clock before it reads what they wrote.
 */
import { expect, test, vi } from 'vitest';
import { boardFolder } from '../../../../test/board-session.ts';
import { BOARD, board } from '../../../../test/board-store.ts';
import { memoryStorage } from '../../../../test/runner.ts';
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';
import { cascara } from '../../purge/husk.ts';

const snapshot = { title: 'Secret', content: '<p>Secret</p>' };
/**
 * The spread gives each message its own snapshot, so emptying one in place cannot reach the
 * others.
 */
const message = (kbCard: string) => ({ role: 'user', content: '', kbCard, kbCardSnap: { ...snapshot } });
const husk = (kbCard: string) => ({ ...message(kbCard), kbCardSnap: cascara({}) });

/** A page with the manager's chat in memory and in page storage, which refuses to write the keys in `refused`. */
function openPage() {
  const { clock, openPage, disk } = boardFolder();
  const refused = new Set<string>();
  const memory = memoryStorage();
  const storage = {
    ...memory,
    // Only writes can be refused. Reads still work, so a stale snapshot stays visible to the check
    // that decides whether a tombstone may go.
    setItem(key: string, value: string) {
      if (refused.has(key)) throw new Error('QuotaExceededError');
      memory.setItem(key, value);
    },
  };
  // The order matters: tests reach into this list by index, 0 for gone and 2 for the living card.
  const history = [message('gone'), message('again'), message('live')];
  const isLoaded = vi.fn(() => true);
  // A refused history gives false instead of an error, which is the answer the purge waits for
  // before it releases a tombstone.
  function save(): boolean {
    if (refused.has('zuvHistory')) return false;
    storage.setItem('zuvHistory', JSON.stringify(history));
    return true;
  }
  save();
  const chats = { areLoaded: isLoaded, inMemory: () => [history], save, redrawPurged: vi.fn() };
  const page = openPage({ storage, chats });
  const { KB } = page.session.live;
  // Replaces the whole set of tombstones in memory and writes nothing by itself.
  const bury = (tombstones: Record<string, number>) => Object.assign(KB, { tombstones });
  return { ...page, KB, bury, clock, disk, storage, refused, history, isLoaded, chats };
}

test('only what the notice confirmed is emptied and released, and recording it is no edit', async () => {
  const { session, state, KB, add, bury, clock, history, chats, disk } = openPage();
  const [card] = add(['Live']);
  await clock.advance(5000);
  const steps = state.kbUndo.length;
  const now = clock.now();
  // 50 hours is past the two days in the trash, while the hour given to "again" is well within
  // them.
  const old = now - 50 * HOUR;
  bury({ gone: old, again: now - HOUR });
  session.kbWriteNow('purge', true);
  history[2] = message(card?.id ?? '');
  // "again" was restored and deleted once more, and the last one stands on the board.
  session.kbAplicaPurga(['gone', 'again', card?.id ?? ''], { gone: old, again: old });
  // Without marks the two days decide. The tombstone of "again" is one hour old, so nothing is due
  // and the call returns before any redraw, which is why redrawPurged is expected just once.
  session.kbAplicaPurga(['again']);
  expect(history).toEqual([husk('gone'), message('again'), message(card?.id ?? '')]);
  expect([KB.tombstones, KB.purgadas]).toEqual([{ again: now - HOUR }, { gone: now }]);
  expect(disk().value).toMatchObject({ tombstones: KB.tombstones, purgadas: KB.purgadas });
  expect(chats.redrawPurged).toHaveBeenCalledExactlyOnceWith(new Set(['gone']));
  expect(state.kbUndo).toHaveLength(steps);
});

test('an edit that was not saved yet keeps its undo step', async () => {
  const { session, add, rename, titles, bury, clock } = openPage();
  bury({ gone: 1 });
  add(['Before']);
  await clock.advance(5000);
  // The rename is still unsaved when the purge writes the board. Its undo step has to be kept
  // before that write, or the undo below would not find "Before".
  rename('Before', 'After');
  session.kbAplicaPurga(['gone']);
  expect([titles(), session.kbUndoLast(), titles()]).toEqual(['After', true, 'Before']);
});

test('while page storage is full the tombstone stays, and a later notice finishes', () => {
  const { session, KB, bury, refused, storage, history } = openPage();
  bury({ gone: 1 });
  refused.add('zuvHistory');
  session.kbAplicaPurga(['gone'], { gone: 1 });
  // The copy in memory is emptied although the save failed. The tombstone stays, so the card can
  // be reported again.
  expect([KB.tombstones, history[0]]).toEqual([{ gone: 1 }, husk('gone')]);
  refused.clear();
  // Memory has nothing left to empty this time. The stored history still holds the snapshot, and
  // finding it there is what makes the purge save again.
  session.kbAplicaPurga(['gone'], { gone: 1 });
  expect([KB.tombstones, JSON.parse(storage.getItem('zuvHistory') ?? '')]).toEqual([{}, history]);
});

test('notices wait for the chats, each with its own marks', () => {
  const { session, KB, bury, isLoaded, history } = openPage();
  bury({ gone: 1, again: 3 });
  isLoaded.mockReturnValue(false);
  session.kbAplicaPurga(['gone'], { gone: 1 });
  // The mark says 2 but the tombstone says 3, so this card was deleted again later and must
  // survive, even though its notice waits in the same list as the one for "gone".
  session.kbAplicaPurga(['again'], { again: 2 });
  expect([KB.purgadas, history[0]]).toEqual([undefined, message('gone')]);
  isLoaded.mockReturnValue(true);
  session.applyDeferredPurges();
  expect([Object.keys(KB.purgadas ?? {}), KB.tombstones]).toEqual([['gone'], { again: 3 }]);
});

const boardText = (...ids: string[]) =>
  JSON.stringify({
    boards: [{ id: 'b', cardOrder: { c: ids }, cards: Object.fromEntries(ids.map((id) => [id, { id }])) }],
  });

const photo = (...ids: string[]) => ({ at: 1, json: boardText(...ids) });

// A row holds a name, a storage key, the value before and the value after, where null means that
// the key is gone.
test.each([
  [
    'the queues of the agents',
    'panelQueues',
    { c1: [message('gone'), message('live')] },
    { c1: [husk('gone'), message('live')] },
  ],
  ['a queue that nobody can read', 'zuvQueue', '[{"kbCardSnap":{"title":"Secr', null],
  ['such a queue without a card', 'loopChatQueue', '[{"text":"Hel', '[{"text":"Hel'],
  [
    'undo photos',
    'kanbanRecuerdo',
    { fotos: [photo('gone', 'live'), photo('live')] },
    { fotos: [photo('live'), photo('live')] },
  ],
  ['undo photos that nobody can read', 'kanbanRecuerdo', { fotos: [{ at: 1, json: '{"boards":[{"gone' }] }, null],
  ['an undo photo of an earlier version', 'kanbanRecuerdo', photo('gone'), { fotos: [photo()] }],
])('page storage is cleaned: %s', (_, key, before, after) => {
  const { session, KB, bury, storage } = openPage();
  // Strings and null pass unchanged, so broken JSON reaches storage as it stands.
  const text = (value: unknown) => (typeof value === 'object' && value ? JSON.stringify(value) : (value as string));
  storage.setItem(key, text(before));
  bury({ gone: 1 });
  session.kbAplicaPurga(['gone']);
  expect([storage.getItem(key), KB.tombstones]).toEqual([text(after), {}]);
});

test('the register keeps first dates for a year, and of many cards the latest', () => {
  const { session, KB, clock, storage } = openPage();
  const now = clock.now();
  // Dates rise by one millisecond with n, so number 0 is the oldest of its group and the first to
  // fall out.
  const many = (name: string, count: number, at: number) =>
    Array.from({ length: count }, (_, n): [string, number] => [`${name}${n}`, at + n]);
  const stored = [
    ['forgotten', now - 365 * DAY],
    ['gone', now - 5 * HOUR],
    ...many('old', 2001, now - 300 * DAY),
    ...many('new', 5000, now - 6 * DAY),
  ];
  storage.setItem('kanbanPurgadas', JSON.stringify(Object.fromEntries(stored)));
  // The board has an earlier date for "gone" than storage, 6 hours ago against 5, and the earlier
  // one wins.
  KB.purgadas = { other: now - DAY, gone: now - 6 * HOUR };
  session.kbAplicaPurga(['gone', 'again']);
  const register = session.kbPurgadas();
  expect([register.get('gone'), register.get('again'), register.get('other')]).toEqual([
    now - 6 * HOUR,
    now,
    now - DAY,
  ]);
  // "forgotten" is exactly 365 days old, and only younger entries stay. Of the 2001 entries older
  // than a week the latest 2000 are kept, so old0 drops out and old1 stays. The 5000 recent ones
  // are under their own limit of 20000.
  expect(['forgotten', 'old0', 'old1', 'new0'].map((id) => register.has(id))).toEqual([false, false, true, true]);
  expect(JSON.parse(storage.getItem('kanbanPurgadas') ?? '')).toEqual(KB.purgadas);
  expect(KB.purgadas).toEqual(Object.fromEntries(register));
});

test('two pages that purge the same card agree on its first date, and come to rest', async () => {
  const { folder, clock, openPage, disk } = boardFolder();
  folder.putBoth(BOARD, 4, board(['live'], { tombstones: { gone: 1 } }));
  const pages = [openPage(), openPage()];
  const first = clock.now();
  // The second page purges a minute after the first, so it could note a later date of its own.
  for (const { session } of pages) {
    session.kbAplicaPurga(['gone'], { gone: 1 });
    await clock.advance(MINUTE);
  }
  // Two rounds of edits make both pages write and take in each other's board, which gives
  // differing dates the chance to overwrite one another.
  for (const page of [...pages, ...pages]) {
    page.add(['more']);
    await clock.advance(MINUTE);
  }
  const { gen, value } = disk();
  expect(value).toMatchObject({ tombstones: {}, purgadas: { gone: first } });
  await clock.advance(HOUR);
  // An hour without edits must bring no new generation. Pages that disagreed on the date would
  // keep writing.
  expect(disk().gen).toBe(gen);
});

test('a start mends the tombstones of living cards and those of the future', async () => {
  const { folder, clock, openPage, disk } = boardFolder();
  const tombstones = { live: 1, gone: 2, ahead: clock.now() + DAY };
  folder.putBoth(BOARD, 4, board(['live'], { tombstones }));
  const { session, state } = openPage();
  // "live" stands on the board and loses its tombstone, "ahead" is pulled back from tomorrow to
  // now, and "gone" keeps its date.
  const mended = { gone: 2, ahead: clock.now() };
  expect([session.live.KB.tombstones, state.kbUndo]).toEqual([mended, []]);
  await clock.advance(5000);
  expect(disk()).toMatchObject({ gen: 5, value: { tombstones: mended } });
});

test('the user hears now and again that the chats cannot be emptied', async () => {
  const { session, toasts, clock } = openPage();
  const report = { ids: [], marcas: {}, registro: [], incoherentes: [], bloqueada: true };
  // The reports come at 0, 9 and 10 minutes. The second is too early and stays silent, while the
  // third meets the ten minutes exactly, which makes two toasts.
  for (const wait of [0, 9 * MINUTE, MINUTE]) {
    await clock.advance(wait);
    session.applyPurgeReport(report);
  }
  expect(toasts).toHaveLength(2);
});
