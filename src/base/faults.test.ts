import { expect, test } from 'vitest';
import { takeFaults } from '../../test/told-faults.ts';
import { attempt, attemptAsync } from './answer.ts';
import { logFaults } from './faults.ts';

const SECRET = 'sk-ant-hunter2';
const outside = JSON.parse(`{"word":"${SECRET}","cycle":{}}`);
outside.cycle.again = outside.cycle;

test.each<[string, () => unknown]>([
  ['a missing record', () => outside.missing.field],
  ['a missing function', () => outside.word()],
  ['a missing name', () => Reflect.get(globalThis, 'eval')('missing')],
  ['a callback of a list', () => [outside].map(({ missing }) => missing.field)],
  [
    'a recursion without an end',
    function again(): unknown {
      return [again()];
    },
  ],
])('%s is a fault', async (_, step) => {
  attempt(step);
  await attemptAsync(async () => step());
  expect(takeFaults()).toHaveLength(2);
});

test.each<[string, () => unknown]>([
  ['an address', () => new URL(outside.word)],
  ['a cycle', () => JSON.stringify(outside.cycle)],
  ['a broken text', () => JSON.parse(outside.word)],
  ['a record as a date', () => new Date(Object.create(null))],
  ['an argument', () => Buffer.from(outside.missing)],
  ['a copy', () => structuredClone(() => {})],
  ['a request', () => fetch('http://127.0.0.1:1')],
  ['our own refusal', () => Promise.reject(new Error(outside.word))],
])('%s that the platform refuses is none', async (_, step) => {
  expect(await attemptAsync(step)).toBeUndefined();
  expect(takeFaults()).toEqual([]);
});

test('the log names each place once, and no value', () => {
  const log: string[] = [];
  logFaults((trace) => void log.push(trace));
  const steps = [() => outside.missing[SECRET], () => SECRET in outside.word, () => [1].map(outside.word)];
  for (const step of [...steps, ...steps]) attempt(step);
  expect(takeFaults()).toHaveLength(6);
  expect(log.map((trace) => trace.split('\n')[0])).toEqual([
    'TypeError: Cannot read properties of undefined',
    'TypeError',
    'TypeError: is not a function',
  ]);
  expect(log.join()).toContain('faults.test.ts');
  expect(log.join()).not.toContain(SECRET);
});
