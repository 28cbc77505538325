import { expect, test } from 'vitest';
import { runTaskText } from './running-task.ts';

test('the line names the state and the time that there are', () => {
  const at = new Date('2026-01-10T14:05:00').getTime();
  expect(runTaskText({ state: ' compilando ', at }, at)).toBe('tarea en curso — compilando · 14:05');
  expect(runTaskText({ state: ' ', at: 0 }, at)).toBe('tarea en curso');
});
