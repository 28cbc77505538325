/*
 * Pins down what a save reads from a history, using short histories built by one helper for user
 * messages and one for assistant messages. The tables put one edge case in each row, such as a
 * title that must be cut or a time that cannot be right. The tests share no state, since the
 * functions under test take plain values and return plain values.
 */
import { expect, test } from 'vitest';
import { COMPACT_MARKER } from '../index-entry.ts';
import type { ChatMessage } from '../records.ts';
import { automaticTitle, lastActivity, newestLine, stateOf, troubleOf } from './derive.ts';

const user = (content: string, more?: object): ChatMessage => ({ role: 'user', content, ...more });
const reply = (content: unknown, more?: object) => ({ role: 'assistant', content, ...more }) as ChatMessage;

// The 60 characters of a title include the ellipsis: 59 and the mark for the endless word, while
// 43 + 17 = 60 pass uncut. "un informe" would end at 60 and leave the mark no room, so the cut
// goes back to "un".
test.each<[ChatMessage[], string]>([
  [[reply('Hola'), user('  revisa \n\t el   plan '), user('y más')], 'revisa el plan'],
  [[user('x'.repeat(120_000))], `${'x'.repeat(59)}…`],
  [
    [user(`Compara los precios de las tres tiendas, y ${'a'.repeat(17)}`)],
    `Compara los precios de las tres tiendas, y ${'a'.repeat(17)}`,
  ],
  [
    [user('Compara los precios de las tres tiendas y prepara un informe, con gráficos')],
    'Compara los precios de las tres tiendas y prepara un…',
  ],
  [[user('[adjunto: /a.png]', { text: '' }), user('después')], ''],
  [[reply('Hola')], ''],
])('the automatic title is the first bubble of the user (%#)', (history, title) => {
  expect(automaticTitle(history)).toBe(title);
});

test.each<[string, unknown[], number, number]>([
  ['the newest message', [300, 500, 400], 100, 500],
  ['a later save', [300], 600, 600],
  ['no time from the future or of the wrong type', [300, 2000, '900', Number.NaN], 0, 300],
  ['no impossible date', [300], 9e15, 300],
  ['now, when nothing tells', [undefined], Number.NaN, 1000],
])('the last activity is %s', (_name, times, updatedAt, expected) => {
  // The system note at 999 is not past `now`, which is 1000, and newer than the usable times in
  // the table, so counting it would break each row.
  const history = [...times.map((ts) => user('a', { ts })), user('nota', { ts: 999, _system: true })];
  expect(lastActivity(history, updatedAt, 1000)).toBe(expected);
});

test('notices count for neither line nor error, and a review bubble only for the error', () => {
  // The review bubble is the last answer and gives the error, while the search for the line goes
  // on past it and the hidden delivery copy.
  const history = [
    reply('Hecho', { appSummary: 'Informe', appRk: 'c1|1' }),
    reply('Hecho', { _deliveryChunk: 'Hecho', _hidden: true }),
    reply('⚠ sin cerrar', { _lineaRevisar: true }),
    reply('aviso', { _aviso: true }),
    reply(`${COMPACT_MARKER} resumen`),
    user('sigue'),
  ];
  expect(newestLine(history)).toEqual({ summary: 'Informe', rk: 'c1|1' });
  expect(troubleOf(history).storedError).toBe('sin cerrar');
  expect(newestLine([...history, reply('Otra')])).toEqual({ summary: '', rk: '' });
});

// A retried error leaves the live column but stays stored. Four cuts reach `CORTES_VISIBLES`,
// three do not.
test.each<[ChatMessage, string, string, string]>([
  [reply(` ⚠  ${'e'.repeat(200)}`), 'e'.repeat(120), 'e'.repeat(120), ''],
  [reply('⚠ error', { _retried: true }), 'error', '', ''],
  [reply('↻  Se cortó', { _hidden: true, _reintento: 4 }), '', '', 'Se cortó'],
  [reply('↻ Se cortó', { _hidden: true, _reintento: 3 }), '', '', ''],
  [reply({ not: 'text' }), '', '', ''],
])('the trouble of a chat (%#)', (last, storedError, liveError, reintentando) => {
  expect(troubleOf([reply('⚠ antiguo'), last])).toEqual({ storedError, liveError, reintentando });
});

test('a stop counts before a wait, and a wait before an error', () => {
  const turns = [{ _stoppedUnfinished: true, _waitingTokens: true }, { _waitingTokens: true }, {}];
  expect(turns.map((turn) => stateOf(turn, 'límite'))).toEqual(['stopped', 'waiting', 'errored']);
  expect(stateOf({}, '')).toBe('clear');
});
