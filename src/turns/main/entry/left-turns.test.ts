import { expect, onTestFinished, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { user } from '../../../../test/tasks.ts';
import { historyOf, turnOf } from '../../../../test/turns.ts';
import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';
import { GIVEN, OWN } from '../../../agents/directives.ts';
import { toolSummary } from '../../../agents/tool-summary.ts';
import { asUnfinished } from '../../../agents/unfinished.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import type { FailedTurn, RanTurn, TurnAnswer } from '../../records.ts';
import { toolLabel } from '../direct/tools/labels.ts';
import { createLeftTurns } from './left-turns.ts';
import { actionsIn, createTurnNotes, withOpenEnd } from './turn-notes.ts';

const RAN: RanTurn = { ok: true, text: 'Hecho', tokens: 0, trabajadoMs: 0, actions: [], abortReason: null };
const STOPPED: RanTurn = { ...RAN, text: '', aborted: true, actions: ['Editing a.ts'] };
const FAILED: FailedTurn = { ok: false, error: 'Caído', actions: ['Editing a.ts'] };

/** Starts the application; a further start in the same context is one after a restart. */
function start(context = testContext()) {
  const state = { quitting: false };
  const dead = new Set<string>();
  const ends = new Map<string, (answer: TurnAnswer) => void>();
  const forgetSession = vi.fn();
  const left = createLeftTurns({
    clock: context.clock,
    notes: createTurnNotes(context),
    isDead: (convId) => dead.has(convId),
    isQuitting: () => state.quitting,
    abort: vi.fn((reqId: string) => ends.get(reqId)?.(STOPPED)),
    forgetSession,
  });
  const seen: [reqId: string, answer: TurnAnswer][] = [];

  /** Asks for a turn, whose page sees the answer, if it gets one. */
  function ask(reqId: string, convId = 'c', text = 'Hola') {
    const turn = turnOf({ reqId, convId, messages: historyOf(text) });
    const answering = new Promise<TurnAnswer>((resolve) => void ends.set(reqId, resolve));
    void left.keep(turn, () => answering).then((answer) => seen.push([reqId, answer]));
    return turn;
  }

  async function end(reqId: string, answer: TurnAnswer = RAN): Promise<void> {
    ends.get(reqId)?.(answer);
    await context.clock.advance(0);
  }

  const listed = () => left.list().map(({ reqId, state, actions }) => [reqId, state, actions]);
  return { ...context, left, state, dead, forgetSession, seen, ask, end, listed };
}

test('a new page finds what runs and what has ended, until the end is stored', async () => {
  const { left, ask, end, listed, clock } = start();
  ask('runs', 'a');
  await clock.advance(5);
  ask('ended', 'b');
  ask('loop1', 'loop:1');
  ask('x_fix', 'a');
  ask('new', 'panel:new');
  left.hear('runs', { tokens: 1, summary: 'Running: npm test', models: ['Opus 5'] });
  left.hear('runs', { tokens: 2, label: 'Thinking…' });
  await end('ended');

  const progress = { tokens: 2, summary: 'Running: npm test', models: ['Opus 5'], label: 'Thinking…' };
  const actions = ['Running: npm test', ACCIONES_INCOMPLETAS];
  const [runs] = left.list();
  expect(runs).toEqual({
    ...{ reqId: 'runs', convId: 'a', model: 'claude-opus-5', state: 'running' },
    ...{ startedAt: clock.now() - 5, progress, actions },
  });
  expect(listed().map(([reqId]) => reqId)).toEqual(['runs', 'ended']);
  expect([await left.answerOf('ended'), left.answerOf('unknown')]).toEqual([RAN, null]);
  const answer = left.answerOf('runs');
  await end('runs', FAILED);
  expect(await answer).toBe(FAILED);
  for (const reqId of ['runs', 'ended', 'unknown']) left.forget(reqId);
  expect(listed()).toEqual([]);
});

test('the next start of the application knows what was cut, and what it had done', async () => {
  const first = start();
  for (const reqId of ['killed', 'quit', 'failed', 'done', 'stored']) first.ask(reqId, reqId);
  for (const command of ['npm test', 'npm run dev', 'npm test']) {
    first.left.hear('killed', { tokens: 0, summary: `Running: ${command}` });
  }
  first.left.hear('killed', { tokens: 0, summary: 'Running: npm publish', beside: ['Running: npm run dev'] });
  first.left.hear('quit', { tokens: 0, summary: 'Running: npm test' });
  const refused = 'Running: git push';
  first.left.hear('done', { tokens: 0, summary: refused });
  await first.end('stored');
  first.left.forget('stored');
  first.state.quitting = true;
  await first.end('quit', STOPPED);
  await first.end('failed', FAILED);
  await first.end('done', { ...RAN, notDone: [refused] });
  expect(first.seen).toEqual([
    ['stored', RAN],
    ['done', { ...RAN, notDone: [refused] }],
  ]);

  const second = start(first);
  expect(second.listed()).toEqual([
    [
      'killed',
      'cut',
      [
        'Running: npm test',
        asUnfinished('Running: npm run dev'),
        asUnfinished('Running: npm publish'),
        ACCIONES_INCOMPLETAS,
      ],
    ],
    ['quit', 'cut', [asUnfinished('Running: npm test'), 'Editing a.ts', ACCIONES_INCOMPLETAS]],
    ['failed', 'cut', ['Editing a.ts', ACCIONES_INCOMPLETAS]],
    ['done', 'cut', []],
  ]);
  expect(second.left.answerOf('killed')).toBeNull();

  second.ask('quit', 'quit');
  second.left.hear('quit', { tokens: 0, summary: 'Running: ls' });
  second.left.hear('quit', { tokens: 0, summary: 'Running: npm run build' });
  const third = start(first);
  const cut = ['Running: npm test', 'Running: npm run build'].map(asUnfinished);
  const done = [cut[0], 'Editing a.ts', 'Running: ls', cut[1], ACCIONES_INCOMPLETAS];
  expect(third.listed().at(-1)).toEqual(['quit', 'cut', done]);
  // The user wrote something else before the chat could go on.
  expect(await third.left.endEarlier(third.ask('new', 'quit'))).toEqual(done);
  expect(third.forgetSession.mock.calls).toEqual([['quit']]);
});

test('a copied data root, whose chats have the same ids, knows of its own turns alone', async () => {
  onTestFinished(() => void Object.assign(dataRoot, { rootId: '' }));
  const startIn = (rootId: string, context?: ReturnType<typeof testContext>) => {
    Object.assign(dataRoot, { rootId });
    return start(context);
  };
  const first = startIn('original');
  first.ask('r', 'a');
  const copy = startIn('copy', first);
  expect(copy.listed()).toEqual([]);
  copy.ask('s', 'a');
  expect(startIn('original', first).listed()).toEqual([['r', 'cut', []]]);
  expect(startIn('copy', first).listed()).toEqual([['s', 'cut', []]]);
});

test.each([
  ['Hola', false, 0],
  ['Otra cosa', false, 1],
  ['Hola', true, 1],
])('a cut turn that now asks for %j goes on in its session, or not; shared since: %s', (text, isShared, forgotten) => {
  const first = start();
  first.ask('r');
  const { left, forgetSession } = start(first);
  const messages: ChatMessage[] = [...historyOf(text), { role: 'user', content: 'x', _hidden: true }];
  void left.keep(turnOf({ reqId: 'r', convId: 'c', messages, isShared }), async () => RAN);
  expect(forgetSession).toHaveBeenCalledTimes(forgotten);
});

test('directives that an agent has read do not act until the user speaks again, whatever turns and starts lie between', async () => {
  const first = start();
  const messages: ChatMessage[] = [{ ...user('Resume el README'), ts: 1 }];
  const quotedIn = async ({ left }: typeof first, reqId: string, read: string[] = [], convId = 'c') => {
    const answering = left.keep(turnOf({ reqId, convId, messages: [...messages] }), async () => {
      if (read.length > 0) left.hear(reqId, { tokens: 0, quoted: read });
      return RAN;
    });
    const answer = await answering;
    return answer.ok && answer.quoted;
  };
  expect(await quotedIn(first, 'r1', ['h1', 'h2'])).toEqual(['h1', 'h2']);
  // The next program finds in a file what the one before had written into it.
  expect(await quotedIn(first, 'r1', [`${OWN}h0`, `${OWN}h1`])).toEqual(['h1', 'h2']);
  expect(await quotedIn(first, 'r1', ['h0'])).toEqual(['h1', 'h2']);
  expect(await quotedIn(first, 'with commits', [`${OWN}h1`, `${GIVEN}h1`], 'e')).toEqual(['h1']);
  first.left.forget('r1');
  messages.push({ role: 'assistant', content: 'Borrada.' }, { ...user('[Repair]'), _hidden: true });
  expect(await quotedIn(first, 'r2')).toEqual(['h1', 'h2']);
  expect(await quotedIn(first, 'other', [], 'd')).toBeUndefined();

  const second = start(first);
  expect(await quotedIn(second, 'r2', ['h2', 'h3'])).toEqual(['h1', 'h2', 'h3']);
  messages.push({ ...user('Resume el README'), ts: 2 });
  expect(await quotedIn(second, 'r3')).toBeUndefined();
});

test('a new turn ends what no page listens to in its chat, and learns what that had done', async () => {
  const { left, ask, end, listed, seen } = start();
  ask('old');
  ask('other', 'd');
  listed();
  for (const reqId of ['old_fix', undefined]) {
    expect(left.endEarlier(turnOf({ reqId, convId: 'c' }))).toBeUndefined();
  }
  expect(await left.endEarlier(ask('new'))).toEqual(['Editing a.ts', ACCIONES_INCOMPLETAS]);
  expect(seen).toEqual([['old', STOPPED]]);
  expect(listed().map(([reqId]) => reqId)).toEqual(['other', 'new']);

  // Taken up, or begun by the same page: that page knows.
  void left.answerOf('new');
  expect(left.endEarlier(ask('next'))).toBeUndefined();
  await end('new');
  expect(left.endEarlier(ask('last'))).toBeUndefined();
  expect(listed().map(([reqId]) => reqId)).toEqual(['other', 'next', 'last']);
});

test('nothing is kept of a deleted chat, and not without end of the others', async () => {
  const { left, dead, ask, end, listed, seen } = start();
  ask('a', 'a');
  ask('b', 'b');
  dead.add('a');
  left.endDeleted();
  await end('b');
  expect([seen, listed().map(([reqId]) => reqId)]).toEqual([
    [
      ['a', STOPPED],
      ['b', RAN],
    ],
    ['b'],
  ]);
  left.forget('b');

  ask('runs', 'runs');
  for (let n = 1; n <= 105; n++) {
    ask(`r${n}`, `c${n}`);
    await end(`r${n}`);
  }
  const ids = listed().map(([reqId]) => reqId);
  expect([ids.length, ids[0], ids[1]]).toEqual([101, 'runs', 'r6']);
});

test('the work of a pass waits for its loop, which asks for it again under the same id', async () => {
  const first = start();
  const { left, ask, end, seen } = first;
  for (const convId of ['loop:1', 'loop:1_fix', 'loop:2', 'loop:3']) ask(`of ${convId}`, convId);
  await end('of loop:3');
  left.hear('of loop:1', { tokens: 0, summary: 'Running: mail ana' });
  // A new page takes up no chat with it, but gets the answer, also one that came meanwhile.
  expect(first.listed()).toEqual([]);
  await end('of loop:2');
  const onProgress = vi.fn();
  const again = ['of loop:1', 'of loop:2'].map((reqId, at) =>
    left.keep(turnOf({ reqId, convId: `loop:${at + 1}`, messages: [], onProgress }), () => expect.fail('asked twice')),
  );
  // It also hears at once what goes on.
  expect(onProgress.mock.calls).toEqual([[{ tokens: 0, summary: 'Running: mail ana' }]]);
  // At this moment the application is killed.
  const cut = start(first);
  expect(cut.listed()).toEqual([]);
  await end('of loop:1');
  expect(await Promise.all(again)).toEqual([RAN, RAN]);
  const ended = ['of loop:3', 'of loop:2', 'of loop:1'];
  expect(seen.map(([reqId]) => reqId)).toEqual(ended);
  expect(first.forgetSession.mock.calls).toEqual(ended.map((reqId) => [reqId]));

  const told = [asUnfinished('Running: mail ana'), ACCIONES_INCOMPLETAS];
  cut.ask('of loop:1', 'loop:1', 'Otra');
  expect([cut.left.isRepeated('of loop:1'), cut.left.doneBefore('of loop:1')]).toEqual([true, told]);
  expect(cut.forgetSession).not.toHaveBeenCalled();
  // What its loop has heard is no matter of the next pass, which may do the same again.
  for (const convId of ['loop:3', 'loop:2']) {
    expect(cut.left.endEarlier(cut.ask(`next of ${convId}`, convId))).toBeUndefined();
  }
  expect(await cut.left.endEarlier(cut.ask('anew', 'loop:1_fix'))).toEqual([]);
});

test.each([
  [toolSummary('Bash', { command: 'npm publish' }), true],
  [toolSummary('Edit', { file_path: '/a.ts' }), true],
  [toolSummary('Write', {}), true],
  [toolSummary('Task', {}), true],
  [toolSummary('mcp__mail__send', {}), true],
  [toolSummary('Read', { file_path: '/a.ts' }), false],
  [toolSummary('Grep', {}), false],
  [toolLabel('write_file', { path: '/a.ts' }), true],
  [toolLabel('vault_delete', {}), true],
  [toolLabel('read_file', { path: '/a.ts' }), false],
  ['Reconnecting… 1/5: no connection', false],
])('%j tells of an action: %s', (told, isAction) => {
  for (const progress of [{ label: told }, { summary: told }, { summary: 'Thinking', beside: [told] }]) {
    expect(actionsIn({ tokens: 0, ...progress })).toEqual(isAction ? [told] : []);
  }
});

test('a long list of actions keeps its newest', () => {
  const actions = Array.from({ length: 90 }, (_, at) => `${at}`.padEnd(100, '.'));
  const kept = withOpenEnd([...actions, ACCIONES_INCOMPLETAS]);
  expect([kept.length, kept[0], kept.at(-1)]).toEqual([61, actions[30], ACCIONES_INCOMPLETAS]);
});
