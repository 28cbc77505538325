import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../../test/runner.ts';
import { card, task, waitingFor } from '../../../../test/tasks.ts';
import { unjudged } from '../../../../test/unjudged.ts';
import { MINUTE } from '../../../base/durations.ts';
import { sha256OfText } from '../../../base/sha256.ts';
import { PROMISES_MORE } from '../../../outcome/repairs.ts';
import type { Verdict } from '../../../outcome/reply-outcome.ts';

const UNTRUE: Verdict = { ok: false, styleOnly: false, issues: ['claims more than it did'] };
const LATER: Verdict = { ...UNTRUE, issues: [PROMISES_MORE] };
const CUT = 'He empezado. Connection closed mid-response.';
const NO_ANSWER =
  '⚠ Terminé sin escribir respuesta — la tarea NO está confirmada. Reenvíamela y la respondo de verdad.';

test.each(['✓', '(no response)'])('an empty reply is sent back twice, and then its task is open: %j', async (empty) => {
  const { chat, write, asked, runner } = openRunner();
  const { disk, seen, ...talk } = chat();
  await write({ disk, seen, ...talk }, 'Pinta');
  for (const at of [0, 1]) {
    await asked[at]?.answer(empty);
    expect(asked[at + 1]?.request.messages?.at(-1)?.content).toContain('the reply contained no actual answer');
  }
  await asked[2]?.answer(empty);
  expect(asked).toHaveLength(3);
  expect(disk.chats.get('c1')?.messages).toMatchObject([{ _taskPending: true }, { content: NO_ANSWER }]);
  // The message says all of it.
  expect(seen.filter(([call]) => call === 'warn')).toEqual([]);
  expect(runner.repairs.getRepairs('c1')).toBe(0);
});

test.each<[string, Verdict, (opened: ReturnType<typeof openRunner>) => unknown]>([
  ['the user stops', UNTRUE, ({ asked }) => asked[1]?.answer('', { aborted: true, abortReason: 'parado' })],
  ['fails', UNTRUE, ({ asked }) => asked[1]?.fail('El modelo no existe', { needsUser: true })],
  ['the user stops', LATER, ({ asked }) => asked[1]?.answer('', { aborted: true, abortReason: 'parado' })],
])("a reply whose mending %s is still the user's to read", async (_how, verdict, end) => {
  const opened = openRunner({ outcome: { ...unjudged, verifyTurn: () => verdict } });
  const talk = opened.chat();
  await opened.write(talk, 'Pinta');
  await opened.asked[0]?.answer('Está pintada.');
  await end(opened);
  const shown = talk.disk.chats.get('c1')?.messages?.filter(({ _hidden, _system }) => !_hidden && !_system);
  expect(shown?.map(({ content }) => content).slice(0, 2)).toEqual(['Pinta', 'Está pintada.']);
  expect(talk.seen).toContainEqual(['warn', `unverified — ${verdict.issues[0]}`]);
});

const WORKED = { actions: ['Editing parser.ts'], safeToReplay: false as const };

function openCard() {
  const live = card('k', { agentConvId: 'c1' });
  const opened = openRunner({ board: memoryBoard([live]), outcome: {} });
  return { ...opened, live, talk: opened.chat() };
}

test.each<[what: string, happen: (opened: ReturnType<typeof openCard>) => unknown]>([
  [
    'two cuts and an edit of its card',
    async ({ asked, live, clock }) => {
      live.content = 'Today';
      await asked[0]?.fail('Cortado', { ...WORKED, externalKill: true });
      await clock.advance(MINUTE);
      await asked[1]?.fail('Cortado', { ...WORKED, externalKill: true, actions: ['Reading parser.ts'] });
    },
  ],
  [
    'a stop and "sigue"',
    async ({ asked, runner, write, talk }) => {
      runner.stops.markUserStopped(talk.host);
      await asked[0]?.answer('', { ...WORKED, aborted: true });
      await write(talk, 'sigue');
    },
  ],
  [
    'a failure, another task and a nudge',
    async ({ asked, runner, write, talk }) => {
      const { host } = talk;
      await asked[0]?.fail('permission denied', WORKED);
      await write(talk, '¿Qué hora es?');
      await asked[1]?.answer('Las tres.');
      host.history().push({ role: 'user', _hidden: true, _redrive: true, content: 'Go on', _paraTarjetas: ['k'] });
      runner.runs.start(host, { automatic: true });
    },
  ],
])('after %s an agent may say what it had done before', async (_what, happen) => {
  const opened = openCard();
  const { asked, clock, runner, talk } = opened;
  await runner.queue.sendInjectedMessage(talk.host, 'Fix the parser', { kbCard: 'k' });
  await clock.advance(0);
  await happen(opened);
  await clock.advance(MINUTE);
  const turns = asked.length;
  await asked.at(-1)?.answer('I fixed the parser.\n@@ZUV:kanban_done:[k]@@');
  await clock.advance(MINUTE);
  expect([turns > 1, asked.length, talk.seen.filter(([call]) => call === 'warn')]).toEqual([true, turns, []]);
});

test('the queue goes on behind a reply that is not sent back, because all the rest waits on the user', async () => {
  const { chat, write, asked } = openRunner();
  const talk = chat([task('Pinta', waitingFor([]))]);
  for (const text of ['sigue', 'Barre']) await write(talk, text);
  await asked[0]?.answer(CUT);
  await asked[1]?.answer('✓');
  expect(asked[2]?.request.messages?.at(-1)?.content).toBe('Barre');
});

test.each(['No me has dejado copiarla. Te avisaré.', "I've created the copy of the folder."])(
  'what waits behind a step that was refused still waits after a reply that was sent back: %j',
  async (first) => {
    const { chat, write, asked } = openRunner({ outcome: {} });
    const talk = chat();
    for (const text of ['Copia la carpeta', 'Borra la carpeta']) await write(talk, text);
    await asked[0]?.answer(first, { refusedLast: true, notDone: ['Running: cp'] });
    await asked[1]?.answer('No he podido copiarla.');
    expect([asked.length, talk.panel.queue.length]).toEqual([2, 1]);
  },
);

test('a reply that the provider cut stays, is gone on with twice, and does nothing again', async () => {
  const done: string[] = [];
  const run = (text: string) => {
    done.push('vault_set');
    return text.replace(/@@ZUV:vault_set:.*?@@/, '');
  };
  const { chat, write, asked } = openRunner({
    directives: [{ names: ['vault_set'], run }],
  });
  const { host, disk, seen, ...talk } = chat();
  await write({ host, disk, seen, ...talk }, 'Pinta');
  const text = `${CUT}\n@@ZUV:vault_set:eA==@@`;
  for (const at of [0, 1]) {
    await asked[at]?.answer(text, { actions: [`Paso ${at}`], safeToReplay: false });
    const { messages = [], pendingContinue } = disk.chats.get('c1') ?? {};
    expect([messages.filter(({ _verifier }) => _verifier).length, pendingContinue]).toEqual([1, 1]);
    expect(messages.at(-1)?.content).toContain(`Paso ${at}`);
  }
  expect(host.pendingContinuation()?.acts).toEqual(expect.arrayContaining(['Paso 0', 'Paso 1']));
  await asked[2]?.answer(text);
  expect([asked.length, done, host.pendingContinuation()]).toEqual([3, ['vault_set'], null]);
  const shown = seen.filter(([call]) => call === 'draw').map(([, message]) => message);
  expect(shown).toMatchObject([{ content: 'Pinta' }, { content: CUT }, { content: CUT }, { content: CUT }]);
});

test('counted work goes on as long as it advances, and its drafts are kept out of sight', async () => {
  const left: Verdict = { ok: false, styleOnly: false, issues: ['units are left'], _countPending: true };
  let advances = false;
  const { chat, write, asked } = openRunner({
    outcome: { ...unjudged, verifyCompletion: () => left, countedTurnAdvanced: () => advances },
  });
  const { panel, disk, ...talk } = chat();
  await write({ panel, disk, ...talk }, 'Pinta 40');
  for (let at = 0; at < 8; at++) {
    // Two that stand still are forgiven by one that does not.
    advances = at > 1;
    await asked[at]?.answer(`Van ${at}`);
  }
  expect([asked.length, panel._autoChain ?? 0]).toEqual([9, 0]);
  advances = false;
  for (let at = 8; at < 12; at++) await asked[at]?.answer(`Van ${at}`);
  expect(asked).toHaveLength(11);
  const visible = disk.chats.get('c1')?.messages?.filter(({ _hidden }) => !_hidden);
  expect(visible?.map(({ content }) => content)).toEqual(['Pinta 40', 'Van 10']);
});

test('the next agent reads each part of counted work once, and a session that goes on knows its own', async () => {
  const { chat, write, asked, sent } = openRunner({ outcome: {} });
  await write(chat(), 'Revisa 300 fichas');
  for (const [text, done] of Object.entries({ Uno: 100, Dos: 200 })) {
    await asked.at(-1)?.answer(`${text}\n@@ZUV:progreso:${done}/300@@`);
    expect(sent).toContainEqual(['replyStored', 'c1', sha256OfText(text), asked.at(-2)?.request.reqId]);
  }
  const [, before = [], now = []] = asked.map(({ request }) => request.messages?.map(({ content }) => content));
  expect(now.slice(0, before.length)).toEqual(before);
  const read = asked[2]?.request.messages?.filter(({ role }) => role === 'assistant');
  expect(read?.map(({ content }) => content)).toEqual(['Uno', 'Dos']);
});

test('a directive of which nobody knows the outcome is looked into, whatever the reply says', async () => {
  const { runner, chat, write, asked } = openRunner();
  const talk = chat();
  await write(talk, 'Pinta');
  runner.checkpoints.preserveDirectiveIntent = async ({ host }) => {
    host.panel._directiveUnresolved = ['inject'];
    return true;
  };
  await asked[0]?.answer('Enviado', { actions: ['Edita a.ts'], safeToReplay: false });
  expect(asked[1]?.request.messages?.slice(-2)).toMatchObject([
    { content: 'Enviado', _hidden: true },
    { content: expect.stringContaining('A prior app directive has an unknown outcome'), _redrive: true },
  ]);
});
