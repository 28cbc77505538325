import { expect, test } from 'vitest';
import { detectRunningTask, runTaskText } from './running-task.ts';

test.each([
  ['Sigue corriendo en segundo plano.', false],
  ['Te aviso cuando termine.', false],
  ['Sigue corriendo en segundo plano, te aviso cuando termine.', true],
  ['Sigue ejecutándose; ya te diré.', true],
  ['SE ESTA EJECUTANDO. Te avisare', true],
  ['The build is running. Ill let you know', true],
  ['Still going, I’ll report', true],
  ['Consigue corriendo lo que quiere, te aviso', false],
  ['Está en curso y ya te diréis', false],
  [' ', false],
])('%j announces a running task: %s', (text, found) => expect(detectRunningTask(text)).toBe(found));

test('the line names the state and the time that there are', () => {
  const at = new Date('2026-01-10T14:05:00').getTime();
  expect(runTaskText({ state: ' compilando ', at }, at)).toBe('tarea en curso — compilando · 14:05');
  expect(runTaskText({ state: ' ', at: 0 }, at)).toBe('tarea en curso');
});
