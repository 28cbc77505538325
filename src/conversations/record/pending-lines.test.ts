import { expect, test } from 'vitest';
import type { ChatMessage } from '../records.ts';
import { aplicaLinea } from './pending-lines.ts';

test('a line goes under the visible reply of its time and words, once, and brings nothing but its own fields', () => {
  const long = 'a'.repeat(300);
  const history: ChatMessage[] = [
    { role: 'assistant', content: long, ts: 7 },
    { role: 'assistant', content: 'otra', ts: 7 },
    { role: 'assistant', content: long, ts: 7, _hidden: true },
  ];
  const campos = { appRk: 'c|1', appSummary: 'Hecho', content: 'pisado' };
  const line = { ts: 7, contenido: long.slice(0, 200), campos };
  expect(aplicaLinea(history, 'c|1', { ...line, ts: 8 })).toBe(false);
  expect(aplicaLinea(history, 'c|1', line)).toBe(true);
  expect(aplicaLinea(history, 'c|1', { ...line, campos: { appSummary: 'Otra vez' } })).toBe(true);
  expect(history.map(({ appSummary }) => appSummary)).toEqual(['Hecho', undefined, undefined]);
  expect(history[0]?.content).toBe(long);
});
