import { expect, test } from 'vitest';
import { openCards } from '../../../test/cards.ts';
import { card as cardOf, user } from '../../../test/tasks.ts';
import { HOUR } from '../../base/durations.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { pendingLinesOf } from '../../conversations/record/pending-lines.ts';
import type { ChatMessage, QueuedMessage } from '../../conversations/records.ts';
import { LINEA_SIN_CERRAR } from '../../outcome/line-text.ts';
import { resumenSinMotivo } from './summary.ts';

const parked = (id: string, fields: Partial<KanbanCard> = {}) =>
  cardOf(id, { column: 'review', runState: 'idle', agentConvId: 'a', lineaRevisarPendiente: true, ...fields });

const reply = (content: string, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'assistant',
  content,
  ts: 100,
  ...fields,
});

/** The message that gave the card this run. */
const orderFor = (kbCard: string, executionId = 'e1') =>
  user(`Haz ${kbCard}`, { kbCard, kbCardSnap: { title: kbCard, content: '', executionId } });

const nudgeFor = (id: string, executionId = 'e1') =>
  user('Sigue', { _hidden: true, _paraTarjetas: [id], _ejecucionDe: { [id]: executionId } });

const waiting = (text: string): QueuedMessage => ({ role: 'user', content: text, text, ts: 900, _qid: text });

const theirs = user('Hm', { _shared: true });

const own = { appRk: 'a|old', appSummary: LINEA_SIN_CERRAR };

const linesOf = (history: readonly ChatMessage[]) =>
  history.flatMap(({ appSummary }, at) => (appSummary === LINEA_SIN_CERRAR ? at : []));

test.each<[what: string, history: ChatMessage[], lineAt: number[], fields?: Partial<KanbanCard>]>([
  ['its last reply', [orderFor('k'), reply('1'), reply('2')], [2]],
  ['the reply to its nudge', [orderFor('k'), reply('1'), nudgeFor('k'), reply('2')], [3]],
  ['its reply, before another task', [orderFor('k'), reply('1'), user('Otra'), reply('2')], [1]],
  ['its reply, below a notice', [orderFor('k'), reply('1'), reply('⚠ Aviso', { _aviso: true })], [1]],
  ['its reply, after a word of another person', [orderFor('k'), reply('1'), theirs, reply('2')], [3]],
  ["its reply, never another person's agent's", [orderFor('k'), reply('1'), reply('2', { _shared: true })], [1]],
  ['a reply whose turn did something', [orderFor('k'), reply('1', { appActions: ['Guardó x'] })], [1]],
  [
    'its task, when its reply has the line of something else',
    [orderFor('k'), reply('1', { appRk: 'a|x', appSummary: 'Hecho' })],
    [0],
  ],
  [
    'its task, when all that it answered was in an earlier run',
    [orderFor('k', 'e0'), reply('1'), orderFor('k'), reply('2', { _hidden: true })],
    [2],
  ],
  ['its task, once the user accepted the line', [orderFor('k'), reply('1', { ...own, appRk: 'a|seen' })], [0, 1]],
  ['no message that has nothing to do with it', [user('Otra'), reply('1')], []],
  ['the line that it has already', [orderFor('k'), reply('1', own)], [1], { doneAnswer: { text: '', rk: 'a|old' } }],
  ['a line that the card was not saved with', [orderFor('k'), reply('1', own)], [1]],
  ['its old line with a reason', [orderFor('k'), reply('1', { ...own, appSummary: 'Para revisar: pulsa ▶' })], [1]],
])('the review line of a card goes under %s', async (_what, history, lineAt, fields) => {
  const card = parked('k', fields);
  const { parts, agent, clock, reviews } = openCards([card], { agents: { a: history } });
  reviews.setReviewed(['a|seen'], true);
  expect(parts.lines.kbLineasPendientes(agent('a').host)).toBe(1);
  await clock.advance(0);

  expect([linesOf(history), card.lineaRevisarPendiente]).toEqual([lineAt, undefined]);
  const key = history[lineAt[0] ?? -1]?.appRk;
  expect(card.doneAnswer?.rk).toBe(key);
  expect(
    agent('a')
      .disk.chats.get('a')
      ?.messages?.some(({ appRk }) => appRk === key) ?? false,
  ).toBe(lineAt.length > 0);
});

test('cards of one reply share its line, and each shows its own answer', async () => {
  const cards = [parked('k1', { doneAnswer: { text: 'Mitad', exec: 'e1' } }), parked('k2')];
  const history = [user('Haz las dos', { kbCardIds: ['k1', 'k2'] }), reply('Las dos')];
  const { parts, agent, clock, confirmed } = openCards(cards, { agents: { a: history } });
  parts.lines.kbLineasPendientes(agent('a').host);
  await clock.advance(0);
  expect(confirmed).toEqual([history[1]?.appRk]);
  expect(cards.map(({ doneAnswer }) => [doneAnswer?.text, doneAnswer?.rk])).toEqual([
    ['Mitad', history[1]?.appRk],
    ['Las dos', history[1]?.appRk],
  ]);
});

test('many cards read a long chat once, and one save takes their lines', async () => {
  const cards = Array.from({ length: 20 }, (_, at) => parked(`k${at}`));
  const [placed = parked('')] = cards;
  const other = parked('k', { doneAnswer: undefined });
  const turns = Array.from({ length: 100 }, (_, at) => [user(`Otra ${at}`), reply('Ya')]).flat();
  const history = [orderFor('k'), reply('1'), orderFor(placed.id), reply('2'), ...turns];
  const { parts, agent, clock, board, confirmed } = openCards([other, ...cards], { agents: { a: history } });
  let reads = 0;
  Object.assign(board, { parseKbTaskText: () => void reads++ });
  const { host } = agent('a');
  const { saveProven } = host;
  let saves = 0;
  host.saveProven = (proof) => {
    saves++;
    return saveProven(proof);
  };
  parts.lines.kbLineasPendientes(host);
  await clock.advance(0);
  expect([linesOf(history), confirmed.length, saves]).toEqual([[1, 3], 2, 1]);
  expect(reads).toBeLessThan(history.length);
});

/** The disk answers when the test says so. */
function slowDisk(host: ChatHost) {
  const { saveProven } = host;
  const answers: (() => void)[] = [];
  host.saveProven = async (proof) => {
    const saved = saveProven(proof);
    if (proof.line) await new Promise<void>((resolve) => answers.push(resolve));
    return saved;
  };
  return answers;
}

test.each(['agent', 'manager'] as const)(
  'the next task of the %s’s chat begins once the review line is on disk',
  async (kind) => {
    const card = parked('k', { agentConvId: kind === 'agent' ? 'a' : '' });
    const { agent, manager, clock, asked, runner } = openCards([card], { agents: { a: [] } });
    const { host } = kind === 'agent' ? agent('a') : manager;
    host.history().push(orderFor('k'), reply('Casi'));
    host.panel.queue.push({ msg: waiting('Luego') });
    const answers = slowDisk(host);
    // The queue itself asks for the line that holds it.
    for (const _again of [1, 2]) await runner.queue.panelDrainOne(host);
    expect([asked.length, card.doneAnswer?.rk]).toEqual([0, undefined]);
    for (const answer of answers) answer();
    await clock.advance(0);
    expect([asked.length, card.doneAnswer?.rk]).toEqual([1, host.history()[1]?.appRk]);
  },
);

test('a card that the user took out of "Para revisar" gets no line, and the queue goes on', async () => {
  const card = parked('k', { column: 'waiting' });
  const history = [orderFor('k'), reply('Casi')];
  const { parts, agent, clock, asked } = openCards([card], { agents: { a: history } });
  agent('a').panel.queue.push({ msg: waiting('Luego') });
  expect(parts.lines.kbLineasPendientes(agent('a').host)).toBe(0);
  await clock.advance(0);
  expect([linesOf(history), card.lineaRevisarPendiente, asked.length]).toEqual([[], undefined, 1]);
});

test('a line that is being saved starts no task of the chat that came into the panel meanwhile', async () => {
  const card = parked('k');
  const { parts, agent, clock, asked } = openCards([card], { agents: { a: [orderFor('k'), reply('Casi')] } });
  const { host, panel } = agent('a');
  const answers = slowDisk(host);
  parts.lines.kbLineasPendientes(host);
  Object.assign(panel, { convId: 'b', history: [], queue: [{ msg: waiting('De b') }], _lineaEspera: null });
  for (const answer of answers) answer();
  await clock.advance(0);
  expect([asked.length, panel._guardandoLineas?.size, card.doneAnswer?.rk]).toEqual([0, 0, expect.any(String)]);
});

test('a disk that is full for an hour holds no task up, and the card has one line in the end', async () => {
  const card = parked('k');
  const history = [orderFor('k'), reply('Casi')];
  const { parts, agent, clock, asked } = openCards([card], { agents: { a: history } });
  const { host, disk, panel } = agent('a');
  disk.refuses = true;
  for (let minute = 0; minute < 60; minute++) {
    parts.lines.kbLineasPendientes(host);
    await clock.advance(HOUR / 60);
    expect([card.lineaRevisarPendiente, card._lineaNoBloquea, panel._lineaEspera]).toEqual([true, true, null]);
  }
  disk.refuses = false;
  panel.queue.push({ msg: waiting('Luego') });
  parts.lines.kbLineasPendientes(host);
  await clock.advance(0);
  expect([linesOf(history), card.doneAnswer?.rk, card.lineaRevisarPendiente]).toEqual([
    [1],
    history[1]?.appRk,
    undefined,
  ]);
  expect(asked).toHaveLength(1);
});

test('a line waits for a cut task, which resumes first', () => {
  const card = parked('k');
  const { parts, agent } = openCards([card], { agents: { a: [orderFor('k'), reply('Casi'), user('Otra')] } });
  const { host } = agent('a');
  expect([parts.lines.kbLineasPendientes(host), card.lineaRevisarPendiente]).toEqual([0, true]);
  host.setStopMark(true);
  expect(parts.lines.kbLineasPendientes(host)).toBe(1);
});

test('an unsaved line of a card leaves the chat, and comes back with the next pass', async () => {
  const card = parked('k', { lineaRevisarPendiente: undefined, doneAnswer: { text: 'Casi', rkPend: 'a|1' } });
  const message = reply('Casi', { appRk: 'a|1', appSummary: LINEA_SIN_CERRAR });
  const { parts, agent, clock } = openCards([card], { agents: { a: [orderFor('k'), message] } });
  const { host, seen } = agent('a');
  expect(parts.lines.lineaSinGuardar(message, 'a|1')).toBe(1);
  expect([message.appRk, card.doneAnswer?.rkPend, seen.at(-1)]).toEqual([undefined, undefined, ['drawLines', message]]);
  parts.lines.kbLineasPendientes(host);
  await clock.advance(0);
  expect([message.appSummary, card.doneAnswer?.rk]).toEqual([LINEA_SIN_CERRAR, message.appRk]);
  expect(parts.lines.lineaSinGuardar(message, 'a|other')).toBe(0);
});

test('the line of a task without a card is saved as soon as the disk takes it, and noted until then', async () => {
  const message = reply('Hecho', { appRk: 'a|1', appSummary: 'Pintado' });
  const { parts, agent, clock, storage, confirmed } = openCards([], { agents: { a: [user('Pinta'), message] } });
  const { host, disk } = agent('a');
  disk.refuses = true;
  parts.lines.reintentaGuardarLinea('a|1', message);
  await clock.advance(HOUR);
  expect([pendingLinesOf(storage, 'a').length, confirmed]).toEqual([1, []]);

  // By now another reply may have changed the chat, which only gets its line back.
  delete message.appRk;
  host.history().push(user('Y ahora'));
  disk.refuses = false;
  await clock.advance(HOUR);
  expect(disk.chats.get('a')?.messages).toMatchObject([{}, { appRk: 'a|1', appSummary: 'Pintado' }, {}]);
  expect([pendingLinesOf(storage, 'a').length, confirmed]).toEqual([0, ['a|1']]);
});

test('the note of a line outlives its chat’s panel, but not its chat', async () => {
  const message = reply('Hecho', { appRk: 'a|1', appSummary: 'Pintado' });
  const { parts, agent, clock, storage, index } = openCards([], { agents: { a: [user('Pinta'), message] } });
  const { panel } = agent('a');
  parts.lines.reintentaGuardarLinea('a|1', message);
  panel._disposed = true;
  await clock.advance(HOUR);
  expect(pendingLinesOf(storage, 'a')).toMatchObject([{ rk: 'a|1', ts: 100, contenido: 'Hecho' }]);

  // The save of a last reply fails because its chat has been deleted.
  index.length = 0;
  parts.lines.reintentaGuardarLinea('a|1', message);
  await clock.advance(HOUR);
  expect(pendingLinesOf(storage, 'a')).toEqual([]);
});

test.each<[what: string, before: ChatMessage, column: string, answer: object, isOwed: boolean]>([
  ['is tied to the line of its own reply', reply('Casi', { ...own, appRk: 'a|2' }), 'review', { rk: 'a|2' }, false],
  ['gets a new line when it has none', reply('Casi'), 'review', {}, true],
  ['stays as it is once it has left', reply('Casi'), 'waiting', { rk: 'a|1' }, false],
])('a card of an old bubble %s', (_what, before, column, answer, isOwed) => {
  const card = parked('k', { column, lineaRevisarPendiente: undefined, doneAnswer: { text: '', rk: 'a|1' } });
  const bubble = reply('⚠ k', { _lineaRevisar: true, appRk: 'a|1' });
  const { parts } = openCards([card]);
  const hasChanged = parts.lines.religaLineasDelVigilante([orderFor('k'), before, bubble]);
  expect(hasChanged).toBe(column === 'review');
  expect([card.doneAnswer, Boolean(card.lineaRevisarPendiente)]).toEqual([{ text: '', ...answer }, isOwed]);
});

test('an old line shows no reason', () => {
  expect(['Para revisar: falta x', 'To review: x', 'Pintado'].map(resumenSinMotivo)).toEqual([
    LINEA_SIN_CERRAR,
    LINEA_SIN_CERRAR,
    'Pintado',
  ]);
});
