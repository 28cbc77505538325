import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../../test/runner.ts';
import { unjudged } from '../../../../test/unjudged.ts';
import { sha256OfText } from '../../../base/sha256.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { CardCompletion } from '../../../outcome/completion.ts';
import { notCarriedOut } from '../../../outcome/directives/outcomes.ts';
import type { DoneLine, ReplyOutcome, ReplyTurn, Verdict } from '../../../outcome/reply-outcome.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { RanTurn } from '../../records.ts';
import type { RunnerPorts } from '../ports.ts';

async function openTalk(outcome: Partial<ReplyOutcome> = {}, ports: Partial<RunnerPorts> = {}) {
  const opened = openRunner({ ...ports, outcome: { ...unjudged, ...outcome } });
  const talk = opened.chat();
  await opened.write(talk, 'Pinta');
  talk.seen.length = 0;
  const [turn] = opened.asked;
  if (!turn) throw new Error('No turn began.');
  const stored = () => talk.disk.chats.get('c1')?.messages ?? [];
  return { ...opened, ...talk, stored, reply: turn.answer };
}

test('a reply is stored with its measures, and with nothing that has no value; its task is over', async () => {
  const confirmed: string[] = [];
  const webExecutionComplete = async (reqId: string) => ({ ok: confirmed.push(reqId) > 0 });
  const api = { webExecutionComplete } as unknown as RunnerPorts['api'];
  const { stored, reply, panel, sent, clock } = await openTalk({}, { isWeb: true, api });
  await reply('Hecho', {
    tokens: 1200,
    trabajadoMs: 180_000,
    skills: ['web', 'web', 'pdf'],
    actions: ['Edita a.ts'],
    webExecutionId: panel.reqId ?? '',
  });
  expect(stored()).toEqual([
    expect.objectContaining({ content: 'Pinta', _taskPending: false }),
    {
      role: 'assistant',
      content: 'Hecho',
      ts: clock.now(),
      _webExecutionId: panel.reqId,
      _qid: expect.any(String),
      tokens: 1200,
      worked: '3m',
      skillsUsed: ['web', 'pdf'],
      toolActions: ['Edita a.ts'],
    },
  ]);
  expect(sent).toContainEqual(['replyStored', 'c1', sha256OfText('Hecho'), panel.reqId]);
  expect(confirmed).toEqual([panel.reqId]);
});

test('what nobody carries out is neither shown nor stored, and the agent hears of it', async () => {
  const { runner, stored, seen, reply } = await openTalk();
  const settled: unknown[] = [];
  runner.checkpoints.settleDirectiveIntent = async (_turn, done) => settled.push(done) > 0;
  await reply('Guardada\n@@ZUV:vault_set:c2VjcmV0@@\n@@ZUV:summary:Hecho@@');
  expect(JSON.stringify([stored(), seen, settled])).not.toContain('c2VjcmV0');
  expect(settled).toEqual([[notCarriedOut('vault_set')]]);
  expect(stored().at(-1)?.content).toBe('Guardada');
});

test.each(['Which colour do you want?', 'Which colour?\n1. Blue\n2. Red', 'Shall I write to ana@example.com?'])(
  'a question that holds no task is still read by the user: %j',
  async (question) => {
    const { runner, stored, reply } = await openTalk();
    runner.pauses.parkTaskWait = async () => false;
    await reply(`Falta algo:\n@@ZUV:await_user:[a1]:${question}@@\n@@ZUV:summary:Pregunta@@`);
    expect(stored().at(-1)?.content).toBe(`Falta algo:\n${question}`);
  },
);

test('one that cannot hold a task is also read beside one that does', async () => {
  const { stored, reply } = await openTalk();
  await reply('@@ZUV:await_user:Which colour do you want?@@\n@@ZUV:await_user:Shall I write to ana@example.com?@@');
  expect(stored().at(-1)).toMatchObject({
    content: 'Shall I write to ana@example.com?\n\nWhich colour do you want?',
    waitingForUser: true,
  });
});

const wrong: Verdict = { ok: false, styleOnly: false, issues: ['claims it ran', 'more'] };
const NO_REVIEW = 'innegociable incumplido: la revisión cruzada obligatoria no se ejecutó';

test.each<[what: string, verdict: Verdict, answer: Partial<RanTurn>, warnings: string[], line: Partial<DoneLine>]>([
  [
    'that counts',
    { ...wrong, ok: true },
    {},
    [],
    { summary: 'Pintado', actions: ['sent', '⚠ locked'], mayDerive: true },
  ],
  [
    'that is not true',
    wrong,
    {},
    ['unverified — claims it ran'],
    { summary: '', actions: ['⚠ locked'], mayDerive: false },
  ],
  [
    'that breaks a rule of style',
    { ...wrong, styleOnly: true },
    {},
    ['claims it ran'],
    { summary: 'Pintado', actions: ['sent', '⚠ locked'], mayDerive: true },
  ],
  ['without its mandated review', { ...wrong, ok: true }, { nnViolation: true }, [NO_REVIEW], {}],
  [
    'with a review that never was',
    { ...wrong, ok: true },
    { gptRan: false },
    ['claimed a GPT/Codex review that did NOT actually run this turn'],
    {},
  ],
  ['with a review of which nothing is known', { ...wrong, ok: true }, {}, [], {}],
])('a reply %s', async (_what, verdict, answer, warnings, expected) => {
  const lines: DoneLine[] = [];
  function run(_text: string, { actions }: ReplyTurn) {
    actions.push('sent', '⚠ locked');
    return 'Reviewed by Codex';
  }
  const { seen, reply } = await openTalk(
    {
      applySummaryDirective: (text) => ({ text, summary: 'Pintado' }),
      verifyTurn: () => verdict,
      commitActions: (_host, _message, line) => void lines.push(structuredClone(line)),
    },
    { directives: [{ names: ['inject'], run }] },
  );
  await reply('@@ZUV:inject:eA==@@', answer);
  expect(seen.filter(([call]) => call === 'warn').map(([, issue]) => issue)).toEqual(warnings);
  expect(lines).toEqual([expect.objectContaining(expected)]);
});

const UNFINISHED: Verdict = { ok: false, styleOnly: false, issues: ['units are left'], _countPending: true };

test.each<[what: string, outcome: Partial<ReplyOutcome>, shown: string, summary: string]>([
  ['its own words', {}, 'Van 12', 'Para revisar — sin cerrar'],
  [
    'that another turn works on it',
    { stopCountedContinuation: () => ({ movidas: 0, ajenas: 1 }) },
    'Van 12\n\n⚠ Sigue en marcha en otro turno.',
    '',
  ],
  [
    'all that it delivers, of which a card shows the beginning',
    { newTaskOutput: () => 'De 1 a 12', guardaEntregaEnTarjeta: () => 'De 1' },
    'De 1 a 12',
    'Para revisar — sin cerrar',
  ],
])('counted work that stands still shows %s', async (_what, outcome, shown, summary) => {
  const lines: DoneLine[] = [];
  const { runner, stored, reply } = await openTalk({
    verifyCompletion: () => UNFINISHED,
    commitActions: (_host, _message, line) => void lines.push(line),
    ...outcome,
  });
  for (const _try of [1, 2]) runner.repairs.bumpRepairs('c1');
  await reply('Van 12');
  expect([stored().at(-1)?.content, lines.map((line) => line.summary)]).toEqual([shown, [summary]]);
});

test('a finished long plan is closed; one that is open makes the line a record', async () => {
  const open = PLAN_LARGO.nuevo({ titulo: 'Reglas', total: 40 });
  for (const isComplete of [true, false]) {
    const lines: DoneLine[] = [];
    const { host, reply } = await openTalk({
      completionForTurn: (text, chat) => ({ ...unjudged.completionForTurn(text, chat), complete: isComplete }),
      commitActions: (_host, _message, line) => void lines.push(line),
    });
    host.setPlan(open);
    await reply('Hecho');
    expect([host.plan()?.abierto, lines[0]?.isRecord]).toEqual([!isComplete, !isComplete]);
  }
});

const KEY = 'c1|k';

test.each<[what: string, disk: boolean, verdict: Verdict, waiting: number, told: string[], hold: string | undefined]>([
  ['a stored line lights its cards', true, UNFINISHED, 1, ['kbConfirmaLineaDeTarjetas'], undefined],
  ['one that is not stored is saved later', false, { ...wrong, ok: true }, 0, ['reintentaGuardarLinea'], undefined],
  ['one that asks for a review is left to its cards, and the queue waits', false, UNFINISHED, 1, [], 'c1'],
  ['without such cards it is saved later', false, UNFINISHED, 0, ['reintentaGuardarLinea'], undefined],
])('%s', async (_what, isWritable, verdict, waiting, told, hold) => {
  const calls: string[] = [];
  const card = {
    id: 'a',
    column: 'review',
    executionId: 'e1',
    doneAnswer: { text: 'Vieja', exec: 'e0', rk: 'c1|old' },
  };
  const cards = [card as KanbanCard];
  const state = { card: cards[0] } as CardCompletion;
  const { runner, panel, disk, reply } = await openTalk(
    {
      completionForTurn: (text, chat) => ({ ...unjudged.completionForTurn(text, chat), states: [state] }),
      verifyCompletion: () => verdict,
      commitActions: (_host, message) => Object.assign(message, { appRk: KEY }).appRk,
    },
    {
      board: memoryBoard(cards),
      cardLines: {
        kbConfirmaLineaDeTarjetas: () => void calls.push('kbConfirmaLineaDeTarjetas'),
        reintentaGuardarLinea: () => void calls.push('reintentaGuardarLinea'),
        lineaSinGuardar: () => waiting,
        kbLineasPendientes() {},
      },
    },
  );
  for (const _try of [1, 2]) runner.repairs.bumpRepairs('c1');
  disk.refuses = !isWritable;
  await reply('Van 12');
  await panel._lineaEnVuelo;
  expect([calls, panel._lineaEspera ?? undefined]).toEqual([told, hold]);
  if (verdict === UNFINISHED) expect(card.doneAnswer).toMatchObject({ text: 'Van 12', exec: 'e1', rkPend: KEY });
});

test("in a chat that another user shared, that user's rules hold, and what is new goes back", async () => {
  const calls: unknown[][] = [];
  const { clock, panel, reply } = await openTalk(
    {
      verifyTurn: (_text, _evidence, ...rest) => {
        calls.push(rest);
        return { ...wrong, ok: true };
      },
      runNnCheck: () => void calls.push(['runNnCheck']),
    },
    { isShared: () => true, shareSyncNow: () => calls.push(['shareSyncNow']) },
  );
  panel._ownerRules = ['Menos de 50 palabras'];
  await reply('Hecho');
  await clock.advance(500);
  expect(calls).toEqual([['Pinta', panel._ownerRules], ['shareSyncNow']]);
});
