import { expect, test } from 'vitest';
import { createUndoStack } from './undo-stack.ts';

test('of 61 steps the newest 60 can be undone, the last one first', () => {
  const { pushUndo, runUndo } = createUndoStack();
  const undone: number[] = [];
  for (let step = 1; step <= 61; step++) pushUndo('reopen chat', () => undone.push(step));
  while (runUndo());
  expect([undone.length, undone[0], undone.at(-1)]).toEqual([60, 61, 2]);
});

test('a step that fails, at once or later, is spent like any other, and none is waited for', () => {
  const { pushUndo, runUndo } = createUndoStack();
  let reached = false;
  pushUndo('good', () => {
    reached = true;
  });
  pushUndo('never ends', () => new Promise(() => {}));
  pushUndo('rejects', () => Promise.reject(new Error('later')));
  pushUndo('throws', () => {
    throw new Error('at once');
  });
  expect([runUndo(), runUndo(), runUndo(), reached]).toEqual([true, true, true, false]);
  expect([runUndo(), reached, runUndo()]).toEqual([true, true, false]);
});
