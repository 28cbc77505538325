/*
 * Checks what duplicated and merged chats take over from their sources, and that a copy does not
 * go on with the source's work. Most cases write a chat as letters, one message each, and read the
 * result back with `lettersOf`, so a lost or doubled message shows as a letter. The later tests
 * hand copies to the watchdog and the runner, which have to leave them alone.
 */
import { describe, expect, test } from 'vitest';
import { openCards } from '../../../test/cards.ts';
import { openRunner } from '../../../test/runner.ts';
import { card, task, user, waitingFor } from '../../../test/tasks.ts';
import { MINUTE } from '../../base/durations.ts';
import type { ChatMessage } from '../records.ts';
import { duplicateHistory, duplicateTitle, mergedHistory, mergedTitle, withoutOpenLine } from './copies.ts';

/** Capitals are the user's. */
const chat = (letters: string) =>
  [...letters].map((content): ChatMessage => ({ role: /[A-Z]/.test(content) ? 'user' : 'assistant', content }));

const lettersOf = (history: ChatMessage[]) => history.map(({ content }) => content).join('');

test('a duplicate ends with the last answer', () => {
  // `AbCD` ends in two unanswered orders and falls back to `Ab`. `AB` has no answer at all, so
  // nothing is left.
  expect(['AbCD', 'AbCd', 'AB', ''].map((each) => lettersOf(duplicateHistory(chat(each))))).toEqual([
    'Ab',
    'AbCd',
    '',
    '',
  ]);
});

test('a notice answers nothing, so a duplicate lacks the order below which it came', () => {
  const notice: ChatMessage = { role: 'assistant', content: '!', _aviso: true };
  // In `AbC!` the notice does not count as an answer to `C`, so both go. In `Ab!` no order is
  // open, and the notice stays.
  const ends = [chat('AbC'), chat('Ab')].map((start) => lettersOf(duplicateHistory([...start, notice])));
  expect(ends).toEqual(['Ab', 'Ab!']);
});

test('what another person has said orders nothing, so a duplicate of a received chat has it', () => {
  const received = chat('AbC').map((message) => ({ ...message, _shared: true }));
  // The shared `C` stays though nobody has answered it, while the user's own `D` after it is
  // dropped.
  expect([received, [...received, ...chat('D')]].map((each) => lettersOf(duplicateHistory(each)))).toEqual([
    'AbC',
    'AbC',
  ]);
});

test.each([
  ['Plan', ['Plan'], 'Plan x2'],
  ['Plan x2', ['Plan x2', ' Plan x3 ', undefined], 'Plan x4'],
  ['Plan X7', ['Plan x3'], 'Plan x2'],
  ['Matrix2', [], 'Matrix2 x2'],
])('the duplicate of "%s" takes the first free number', (title, others, expected) => {
  // An ending such as ` x2` or ` X7` is taken off before counting, and other titles are compared
  // without outer spaces. `Matrix2` has no space before its `x2`, so that belongs to the name.
  expect(duplicateTitle(title, others)).toBe(expected);
});

test.each([
  [['AbCdE', 'AbCxY'], 'AbCdExY'],
  [['Ab', 'Cd', 'Ab'], 'AbCdAb'],
  [['AbCd', 'Ab', 'AbEf'], 'AbCdEf'],
  [['Ab', 'AbCd'], 'AbCd'],
  [['', 'Ab', 'Ab'], 'AbAb'],
])('a merge of %j holds their shared start once', (chats, expected) => {
  // Only a start common to all the chats is joined: `AbCdE` and `AbCxY` share `AbC`, then add `dE`
  // and `xY`. With `Cd` or an empty chat among them nothing is common, so `Ab` appears twice.
  expect(lettersOf(mergedHistory(chats.map(chat)))).toBe(expected);
});

test('a merge leaves notes out before it compares, and tells messages apart by their files', () => {
  const withFile = (path: string): ChatMessage => ({ role: 'user', content: 'F', attachments: [{ name: 'a', path }] });
  const note: ChatMessage = { role: 'user', content: 'N', _system: true };
  // `A` is joined although a note stands before it in one chat only. The two `F` have equal text
  // but different paths, so both stay.
  expect(
    lettersOf(
      mergedHistory([
        [note, ...chat('A'), withFile('/1')],
        [...chat('A'), withFile('/2')],
      ]),
    ),
  ).toBe('AFF');
  // 6 characters of `Uno + `, 53 of the long title and the ellipsis make 60.
  expect(mergedTitle(['Uno', 'x'.repeat(80)])).toBe(`Uno + ${'x'.repeat(53)}…`);
});

test('only the newest line can be left to the source, and only while it waits', () => {
  const line = (appRk: string): ChatMessage => ({ role: 'assistant', content: 'a', appSummary: 'Hecho', appRk });
  const notice: ChatMessage = { role: 'assistant', content: '!', _aviso: true };
  const history = [line('c|1'), ...chat('A'), line('c|2'), notice];
  // The callback accepts a single key. Refusing `c|1` changes nothing, as a newer line exists;
  // refusing `c|2` strips it, even with a notice below it.
  const keysIn = (accepted: string) => withoutOpenLine(history, (key) => key === accepted).map(({ appRk }) => appRk);
  expect([keysIn('c|1'), keysIn('c|2')]).toEqual([
    ['c|1', undefined, undefined, undefined],
    ['c|1', undefined, 'c|2', undefined],
  ]);
  // The message itself stays, and only its summary and key go.
  expect(withoutOpenLine(history, () => false)[2]).toEqual({ role: 'assistant', content: 'a' });
});

describe('the work of a chat is not done twice', () => {
  const copies: [string, (history: ChatMessage[]) => ChatMessage[]][] = [
    ['duplicate', duplicateHistory],
    ['merged chat', (history) => mergedHistory([chat('Xy'), history])],
  ];

  test.each(copies)('a %s asks nothing about a card, which its agent goes on with once it is answered', (_, copy) => {
    const history = (more: Partial<ChatMessage>) => [task('A', { kbCard: 'k1', ...more }), ...chat('b')];
    const k1 = card('k1', { agentConvId: 'source' });
    // Only the history being copied still waits for an answer about `k1`; the source has gone on.
    // A wait taken over by the copy could hold up a card that is already running.
    const agents = { source: history({}), copy: copy(history(waitingFor(['k1']))) };
    openCards([k1], { agents }).parts.watchdog.kbKeepWorkingTick();
    expect(k1).toMatchObject({ runState: 'running', column: 'progress' });
  });

  test.each(copies)('a %s does not try a task again that a restart has cut', async (_, copy) => {
    const history = copy([user('A'), { role: 'assistant', content: '⚠ The agent got stuck: no activity.' }]);
    const opened = openRunner();
    opened.runner.resume.maybeResume(opened.chat(history).host);
    // Gives a delayed retry time to happen before the test looks for one.
    await opened.clock.advance(MINUTE);
    expect(opened.asked).toEqual([]);
  });
});

test('a copy shares nothing with its source', () => {
  const source: ChatMessage[] = [{ role: 'assistant', content: 'a', appActions: ['uno'] }];
  // Changes a nested list of each copy: copying only the messages themselves would still share
  // `appActions` with the source.
  for (const [copy] of [duplicateHistory(source), mergedHistory([source, []])]) copy?.appActions?.push('dos');
  expect(source[0]?.appActions).toEqual(['uno']);
});
