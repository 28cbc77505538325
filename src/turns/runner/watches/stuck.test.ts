import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { LiveChat } from '../../../conversations/live/chat.ts';
import type { Models, RunnerPorts } from '../ports.ts';
import { judgeStuck, type StuckVerdict, saysStuck, silenceOf } from './stuck.ts';

test.each<[what: string, minutes: number, panel: Partial<LiveChat>, isSilent: boolean]>([
  ['for a quarter of an hour', 15, {}, false],
  ['for longer', 16, {}, true],
  ['in a step that may take long', 30, { _lastStatus: 'Running npm INSTALL' }, false],
  ['for very long in such a step', 31, { _lastStatus: 'Downloading' }, true],
  ['while the judge thinks', 16, { _stuckChecking: true }, false],
  ['without work', 16, { busy: false }, false],
  ['before its turn begins', 60, { _waits: 'Queda poca memoria libre' }, false],
])('silence %s', (_what, minutes, panel, isSilent) => {
  const silence = silenceOf({ busy: true, _lastActivity: MINUTE, ...panel } as LiveChat, (minutes + 1) * MINUTE);
  expect(silence).toBe(isSilent ? minutes * MINUTE : 0);
});

test.each([
  ['STUCK', true],
  [' stuck.\n', true],
  ['Stuck: no progress', true],
  ['STUCKED', false],
  ['**STUCK**', false],
  ['It is STUCK', false],
  ['WORKING', false],
  ['', false],
])('the judge says %j', (answer, isStuck) => expect(saysStuck(answer)).toBe(isStuck));

test.each<[what: string, panel: Partial<LiveChat>, isStuck: boolean, verdict: StuckVerdict]>([
  ['a first guess', {}, true, 'suspect'],
  ['a second one in a row', { _stuckPrimero: 5 }, true, 'hangs'],
  ['a second one after a sign of life', { _stuckPrimero: 4 }, true, 'suspect'],
  ['a sign of life while the judge thought', { _stuckPrimero: 5, _lastActivity: 6 }, true, 'moved'],
  ['"working"', { _stuckPrimero: 5 }, false, 'works'],
  ['the turn has ended', { busy: false }, true, 'over'],
  ['another turn has followed', { reqId: 's' }, false, 'over'],
])('after the judge: %s', (_what, panel, isStuck, verdict) => {
  const asked = { reqId: 'r', _lastActivity: 5 };
  expect(judgeStuck({ busy: true, ...asked, ...panel } as LiveChat, asked, isStuck)).toBe(verdict);
});

/** A chat at work whose agent shows nothing, and a judge that answers with `says`. */
async function silent(says: (question: string) => unknown, ports: Partial<RunnerPorts> = {}) {
  /** The minute of each question. */
  const judged: number[] = [];
  const questions: unknown[][] = [];
  const aborted: string[] = [];
  const api: Partial<RunnerPorts['api']> = {
    subtaskEstimate: async (...question) => {
      questions.push(question);
      judged.push((clock.now() - start) / MINUTE);
      return { ok: true, text: String(await says(question[0])) };
    },
    abort: (reqId) => void aborted.push(reqId),
  };
  const opened = openRunner({ api: api as RunnerPorts['api'], ...ports });
  const { clock, runner } = opened;
  const start = clock.now();
  runner.watches.start();
  const chat = opened.chat();
  await opened.write(chat, 'Pinta');
  return { ...opened, ...chat, chat, other: opened.chat, judged, questions, aborted };
}

test('a turn that hangs runs again after two guesses, without a word, and at most twice', async () => {
  const { clock, panel, host, asked, judged, questions, aborted, write, chat } = await silent(() => 'STUCK');
  await clock.advance(24 * MINUTE);
  expect(questions[0]).toEqual([
    'An AI coding agent has shown NO new status update for 16 minutes. Its last status was: "unknown". Task: "Pinta". ' +
      'Long build/test/download/install steps can legitimately be silent for many minutes. Reply with ONE word: ' +
      'WORKING (likely still progressing) or STUCK (likely hung/frozen).',
    'claude-haiku-4-5',
    6000,
  ]);
  expect([judged, aborted]).toEqual([[16, 24], [asked[0]?.request.reqId]]);
  await asked[0]?.answer('', { aborted: true });
  expect([asked.length, panel.history.length]).toEqual([2, 1]);
  // One question is left, which can cut nothing before the budget is refilled.
  await clock.advance(17 * MINUTE);
  expect([judged.length, aborted.length, host.stuckBudget()]).toEqual([3, 1, { avisos: 1, juicios: 3, dicho: false }]);
  await clock.advance(2 * HOUR + 9 * MINUTE);
  expect([judged.length, aborted.length]).toEqual([4, 2]);
  await asked[1]?.answer('', { aborted: true });
  await clock.advance(10 * HOUR);
  expect([asked.length, judged.length]).toEqual([3, 4]);

  await write(chat, 'Barre');
  expect(host.stuckBudget()).toEqual({ avisos: 0, juicios: 0, dicho: false });
  await clock.advance(MINUTE);
  expect(judged.length).toBe(5);
});

test('a turn that hangs once it has acted goes on with a note of that, and its chat says who cut it', async () => {
  const { clock, panel, asked, aborted } = await silent(() => 'STUCK');
  await clock.advance(24 * MINUTE);
  const acted = { aborted: true, actions: ['Editing a.ts'], safeToReplay: false as const };
  await asked[0]?.answer('', { ...acted, abortReason: 'not known to this page' });
  expect([aborted.length, asked.length, panel._nextTry?.reason]).toEqual([
    1,
    1,
    expect.stringContaining('lo he cortado yo'),
  ]);
  await clock.advance(MINUTE);
  expect(asked[1]?.request.messages?.at(-1)?.content).toContain('Editing a.ts');
  // After the second cut nobody judges it any more.
  await clock.advance(3 * HOUR);
  await asked[1]?.answer('', acted);
  await clock.advance(10 * HOUR);
  expect([aborted.length, asked.length]).toEqual([2, 3]);
});

test('a turn that only takes long is asked about less and less', async () => {
  const { clock, judged, aborted, disk } = await silent(() => 'WORKING');
  await clock.advance(MINUTE * 16);
  expect(disk.chats.get('c1')).toMatchObject({ stuckJudged: 1 });
  await clock.advance(3 * HOUR);
  expect([judged, aborted]).toEqual([[16, 24, 32, 160, 168], []]);
});

test.each<[what: string, says: () => unknown, model: string]>([
  ['nothing', () => new Promise(() => {}), 'claude-opus-5'],
  ['a failure', () => Promise.reject(new Error('gone')), 'claude-opus-5'],
  ['nothing, for there is none', () => 'STUCK', 'gpt-5'],
])('a judge that answers %s leaves the turn alone and the watch awake', async (_what, says, model) => {
  const models = { appModel: () => model, appModelSettled: async () => {}, judge: () => ({ model, isSmall: false }) };
  const { clock, panel, aborted, questions } = await silent(says, { models: models as Partial<Models> as Models });
  await clock.advance(60 * MINUTE);
  expect([panel._stuckChecking, panel.busy, aborted]).toEqual([false, true, []]);
  expect(questions.map(([, , limit]) => limit)).toEqual(model === 'gpt-5' ? [] : [20_000, 20_000, 20_000]);
});

test('two chats are judged apart', async () => {
  const { clock, panel, other, write, aborted } = await silent((question) =>
    question.includes('Barre') ? 'STUCK' : 'WORKING',
  );
  const hung = other();
  await write(hung, 'Barre');
  await clock.advance(24 * MINUTE);
  expect([aborted, panel._stuckRestarts, hung.panel._stuckRestarts]).toEqual([[hung.panel.reqId], 0, 1]);
});

test.each([
  ['slept for an hour', HOUR],
  ['was set back by a day', -24 * HOUR],
])('when the clock %s, a silence counts from then on', async (_what, jump) => {
  const { clock, judged, panel } = await silent(() => 'WORKING');
  await clock.advance(14 * MINUTE);
  clock.setNow(clock.now() + jump);
  await clock.advance(16 * MINUTE);
  expect([judged, panel.busy]).toEqual([[], true]);
  await clock.advance(MINUTE);
  expect(judged.length).toBe(1);
});
