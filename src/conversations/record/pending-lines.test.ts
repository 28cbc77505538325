/*
 * Checks that done lines wait in page storage by chat, and that each finds its reply again by time
 * and opening words.
 */
import { expect, test } from 'vitest';
import { memoryStorage } from '../../../test/runner.ts';
import type { ChatMessage } from '../records.ts';
import {
  aplicaLinea,
  apuntaLineaPendiente,
  dropPendingLines,
  fotoLinea,
  pendingLinesOf,
  quitaLineaPendiente,
} from './pending-lines.ts';

test('a line goes under the visible reply of its time and words, once, and brings nothing but its own fields', () => {
  const long = 'a'.repeat(300);
  // All three share one time, so the words and the hidden flag decide. The search runs from the
  // end and must pass over the hidden copy.
  const history: ChatMessage[] = [
    { role: 'assistant', content: long, ts: 7 },
    { role: 'assistant', content: 'otra', ts: 7 },
    { role: 'assistant', content: long, ts: 7, _hidden: true },
  ];
  const campos = { appRk: 'c|1', appSummary: 'Hecho', content: 'pisado' };
  const line = { ts: 7, contenido: long.slice(0, 200), campos };
  expect(aplicaLinea(history, 'c|1', { ...line, ts: 8 })).toBe(false);
  expect(aplicaLinea(history, 'c|1', line)).toBe(true);
  // The reply already carries 'c|1', so it counts as found but keeps its first summary.
  expect(aplicaLinea(history, 'c|1', { ...line, campos: { appSummary: 'Otra vez' } })).toBe(true);
  expect(history.map(({ appSummary }) => appSummary)).toEqual(['Hecho', undefined, undefined]);
  expect(history[0]?.content).toBe(long);
});

test('each line of a chat is noted once, until it is saved or its chat deleted', () => {
  const storage = memoryStorage();
  const noted = () => ['a', 'b'].map((id) => pendingLinesOf(storage, id).map(({ rk, campos }) => [rk, campos]));
  const reply: ChatMessage = { role: 'assistant', content: 'Hecho', appSummary: 'Hecho' };
  for (const [id, rk] of [
    ['a', '1'],
    ['a', '2'],
    ['a', '1'],
    ['b', '3'],
  ] as const) {
    apuntaLineaPendiente(storage, id, fotoLinea(rk, reply));
  }
  // Only line fields present in the reply are noted, so role and content are missing here. Noting
  // '1' again replaces the earlier note and puts it behind '2'.
  const campos = { appSummary: 'Hecho' };
  expect(noted()).toEqual([
    [
      ['2', campos],
      ['1', campos],
    ],
    [['3', campos]],
  ]);
  quitaLineaPendiente(storage, 'a', '2');
  // 'c' has no lines, and naming it does no harm.
  dropPendingLines(storage, new Set(['b', 'c']));
  expect(noted()).toEqual([[['1', campos]], []]);
});
