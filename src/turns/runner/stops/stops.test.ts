/*
 * Checks how a chat stops, how the stop is lifted, and what holds it across a restart. The tests
 * call the runner's stop methods on a chat in memory and compare three places: the live panel, the
 * chat's record on disk and the page storage that keeps a turn's unsaved copy. The disk can be
 * told to refuse and the storage can be made to throw, to show that a stop holds even when saving
 * fails.
 */
import { expect, test } from 'vitest';
import { memoryStorage, openRunner, restart } from '../../../../test/runner.ts';
import { checkpointKey } from '../../../conversations/record/sent.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';

const said = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({ role: 'user', content, ...more });
const reply = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({ role: 'assistant', content, ...more });

/**
 * The chat's fields are spread over the runner's, and `chat` keeps the whole object for calls such
 * as `write`. `shown` gives the first argument of each recorded call of that name, in order.
 */
function openChat(history?: ChatMessage[], storage = memoryStorage()) {
  const opened = openRunner({ storage });
  const chat = opened.chat(history);
  const shown = (call: 'draw' | 'showStopLine') => chat.seen.filter(([name]) => name === call).map(([, what]) => what);
  return { ...opened, ...chat, chat, shown };
}

// Calls 1 to 6 raise the counter to the limit and are allowed; 7 and 8 are refused, each with a
// line. With `counts: false` the counter stays at 8 and is not compared, yet a user's stop still
// refuses.
test('six automatic turns in a row may begin, then the chat waits for its user and says so', () => {
  const { runner, host, panel, shown } = openChat();
  const ask = (options = {}) => runner.stops.autoTurnAllowed(host, options);
  expect(Array.from({ length: 8 }, () => ask())).toEqual([...Array(6).fill(true), false, false]);
  const line = '⏸ Telvano se ha detenido: demasiados turnos automaticos seguidos (escribe algo para seguir)';
  expect(shown('showStopLine')).toEqual([line, line]);
  expect([ask({ counts: false }), panel._autoChain]).toEqual([true, 8]);
  runner.stops.markUserStopped(host);
  expect([ask({ counts: false }), shown('showStopLine').length]).toEqual([false, 2]);
});

// "a" was stopped earlier and keeps its group, "c" is not open and gets none, and "b" and "d"
// share one new group.
test('a stop parks what is open as one group, and ends plan and continuation, also on disk', async () => {
  const { runner, host, disk } = openChat([
    said('a', { _taskPending: true, _taskStopped: true, _taskStopGroup: 'antes' }),
    said('b', { _taskPending: true }),
    said('c', { _taskPending: false }),
    said('d', { _taskPending: true }),
  ]);
  host.setPlan(PLAN_LARGO.nuevo({ titulo: 'Reglas', total: 40 }));
  host.setPendingContinuation({ acts: ['Crea a.ts'], dirs: [] });
  runner.stops.markUserStopped(host);
  const stored = disk.chats.get('c1');
  const groups = stored?.messages?.map(({ _taskStopGroup }) => _taskStopGroup);
  expect(groups).toEqual(['antes', expect.stringMatching(/^\w{4,}$/), undefined, groups?.[1]]);
  expect(stored).toMatchObject({ userStopped: 1, planLargo: { abierto: false, total: 40 } });
  expect(stored).not.toHaveProperty('pendingContinue');
});

test('a stop and its end are told as stored only once the disk has them, and change nothing else there', async () => {
  const { runner, host, panel, disk } = openChat([said('a')]);
  const { markUserStoppedDurably, clearUserStoppedDurably, isUserStopped } = runner.stops;
  disk.refuses = true;
  // The disk refused, so the answer is false, but the chat is stopped in memory all the same.
  expect([await markUserStoppedDurably(host), isUserStopped(host)]).toEqual([false, true]);
  disk.refuses = false;
  expect(await markUserStoppedDurably(host)).toBe(true);
  // Lifting the stop writes only the mark, so this message must not reach the disk.
  panel.history.push(said('aún no guardado'));
  expect([await clearUserStoppedDurably(host), isUserStopped(host)]).toEqual([true, false]);
  expect(disk.chats.get('c1')).toEqual({ id: 'c1', messages: [said('a')] });

  // A chat without an id has no turn key, so lifting its stop durably is refused before anything
  // changes.
  const fresh = openRunner().chat([], null);
  expect(await markUserStoppedDurably(fresh.host)).toBe(true);
  expect([await clearUserStoppedDurably(fresh.host), isUserStopped(fresh.host)]).toEqual([false, true]);
});

const LOST = reply('Hecho a medias', { _qid: 'i1:failed', safeToReplay: false, toolActions: ['Creó a.ts'] });
const DAMAGED = expect.objectContaining({ content: expect.stringContaining('está dañado'), _unsafe: true });

// A copy with an unknown `_qid` is appended; one with a known `_qid` replaces that message where
// it stands, here at index 0. Text that does not parse, or a record without the assistant role and
// the other fields, becomes the warning about damage.
test.each<[name: string, copy: string, history: ChatMessage[], restored: unknown[]]>([
  ['is not in the chat', JSON.stringify(LOST), [said('a')], [said('a'), LOST]],
  ['the chat has otherwise', JSON.stringify(LOST), [{ ...LOST, content: '' }, said('a')], [LOST, said('a')]],
  ['is cut', JSON.stringify(LOST).slice(0, 40), [said('a')], [said('a'), DAMAGED]],
  ['is no record of a turn', '{"_qid":"i1"}', [said('a')], [said('a'), DAMAGED]],
])(
  'what a turn could not save holds the chat until its user goes on, when it %s',
  async (_name, copy, history, now) => {
    const { chat, ...before } = openChat(history);
    await chat.host.save();
    before.storage.setItem(checkpointKey('c1'), copy);
    const page = restart(before, chat);
    await page.clock.advance(600_000);
    expect([page.runner.stops.isUserStopped(page.host), page.asked.length]).toEqual([true, 0]);
    await page.write(page.chat, 'Sigue con ello');
    expect(page.panel.history.slice(0, now.length)).toEqual(now);
    // The user's message led to one request, and the copy left storage once the history was saved
    // with it.
    expect([page.asked.length, page.storage.getItem(checkpointKey('c1'))]).toEqual([1, null]);
  },
);

test('a damaged record that storage cannot replace keeps the chat stopped, with one note of it', async () => {
  const storage = memoryStorage();
  storage.setItem(checkpointKey('c1'), '{');
  // Reading still finds the damaged text, but writing the warning over it throws, so recovery
  // fails each time and the stop is not lifted. The failure note is looked up before one is added,
  // which keeps it single over several attempts.
  const { chat, host, panel, asked, write, runner, clock } = openChat([said('a')], {
    ...storage,
    setItem() {
      throw new Error('full');
    },
  });
  runner.watches.start();
  await write(chat, 'Sigue');
  await clock.advance(600_000);
  expect(await runner.stops.clearUserStoppedDurably(host)).toBe(false);
  expect(panel.history.filter(({ _checkpointRecoveryFailure }) => _checkpointRecoveryFailure)).toHaveLength(1);
  expect([asked.length, host.hasStopMark()]).toEqual([0, true]);
});
