// Two runs of the same chat, one without a word of the people who share it: their agents do the same.
import { expect, test } from 'vitest';
import { randomFrom } from '../../../test/random.ts';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, waitingFor } from '../../../test/tasks.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { PLAN_LARGO } from '../../plans/index.ts';

type Random = ReturnType<typeof randomFrom>;

const ORDERS: Partial<ChatMessage>[] = [
  {},
  { _taskPending: true, _taskExecution: 'x' },
  { _taskPending: true, _taskExecution: 'y', kbCard: 'c1' },
  { _taskPending: true, _taskExecution: 'z', ...waitingFor([]) },
  { _taskPending: true, _duenos: ['x'] },
  { _taskPending: true, _taskStopped: true, _taskStopGroup: 'g', _taskExecution: 's' },
  { _hidden: true, _redrive: true, _paraTarjetas: ['c1'] },
  { _hidden: true, _verifier: true, _redrive: true },
  { _system: true },
];
const REPLIES: Partial<ChatMessage>[] = [
  {},
  { appSummary: 'Hecho', appRk: 'a|b' },
  { waitingForUser: true, _waitGroups: ['w1'] },
  { _hidden: true, _deliveryChunk: 'x' },
  { _retried: true },
  { _aviso: true },
];
const WORDS = ['Pinta', 'sigue', 'Tarea del tablero Kanban — hazla de verdad ahora: [c2] x'];
const SAID = ['Hecho.', 'Sigo', '⚠ Interrumpido — socket', '⚠ API Error: 529 overloaded'];
const FAILURES = ["You've hit your session limit", 'fetch failed', 'API Error: 529 overloaded_error'];

function message({ pick }: Random, isShared: boolean, ts: number): ChatMessage {
  const role = pick(['user', 'assistant'] as const);
  const [words, kinds] = role === 'user' ? [WORDS, ORDERS] : [SAID, REPLIES];
  const content = pick(words);
  return { role, content, ts, ...(isShared ? { _shared: true } : { _qid: `q${ts}`, ...structuredClone(pick(kinds)) }) };
}

/** What the agent is asked, and what the chat shows and keeps. */
async function live(seed: number, withOthers: boolean) {
  const random = randomFrom(seed);
  const { below, pick } = random;
  const say = (at: number) => message(random, below(2) === 0, at * MINUTE);
  const isHeard = ({ _shared }: ChatMessage) => withOthers || !_shared;
  const own = (messages: readonly ChatMessage[] = []) =>
    messages.flatMap(({ _shared, content }) => (_shared ? [] : content));

  const board = memoryBoard([card('c1', { agentConvId: 'c1' }), card('c2', { agentConvId: 'c1' })]);
  const { asked, chat, clock, runner, toasts, write } = openRunner({ board });
  const talk = chat(Array.from({ length: 1 + below(6) }, (_, at) => say(at)).filter(isHeard));
  const { panel, host, seen } = talk;
  for (const part of [runner.watches, runner.failures, runner.limits]) part.start();
  runner.resume.maybeResume(host, below(2) === 0);

  let answered = 0;
  for (let step = 0; step < 5; step++) {
    await clock.advance(pick([MINUTE, HOUR]));
    const turn = asked[answered];
    const [fails, writes, ending, reply] = [below(2), below(2), pick(FAILURES), pick(SAID)];
    if (turn) {
      answered++;
      await (fails ? turn.fail(ending, { safeToReplay: true }) : turn.answer(reply));
    } else if (writes) {
      await write(talk, `Nueva ${step}`);
    }
    const theirs = message(random, true, HOUR + step);
    if (withOthers && !panel.busy && !panel._finalizing) panel.history.push(theirs);
  }
  const drawn = seen.flatMap(([call, what]) => (call === 'draw' ? own([what as ChatMessage]) : []));
  return { asked: asked.map(({ request }) => own(request.messages)), left: own(panel.history), drawn, toasts };
}

test('what others say in a shared chat begins, ends and repeats nothing', async () => {
  for (let seed = 0; seed < 40; seed++) expect(await live(seed, true), `seed ${seed}`).toEqual(await live(seed, false));
});

test('a long task whose count is over is not counted anew when others speak before its next try', async () => {
  const { asked, chat, clock, write } = openRunner();
  const talk = chat();
  const { panel, host } = talk;
  const order = 'Revisa 300 fichas';
  await write(talk, order);
  const over = { ...PLAN_LARGO.nuevo({ total: 300, origen: order }), hechos: 300, abierto: false };
  host.setPlan(over);
  await asked[0]?.fail('socket hang up');
  panel.history.push({ role: 'user', content: 'Hola', _shared: true });
  await clock.advance(MINUTE);
  expect([asked.length, host.plan()]).toEqual([2, over]);
});
