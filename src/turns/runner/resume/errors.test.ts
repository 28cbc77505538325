/*
 * Feeds small chat histories to both readers of a final error and compares their two answers as a
 * pair. The rows change one circumstance at a time around a task and its error, so they show where
 * the readers part: restartErrorAt accepts little more than a bare cut, while resumableErrorAt
 * also takes limits, errors of the task and repeated tries.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '../../../conversations/records.ts';
import { restartErrorAt, resumableErrorAt } from './errors.ts';

const TASK: ChatMessage = { role: 'user', content: 'Pinta' };
const NOTE: ChatMessage = { role: 'user', content: 'Nota', _system: true };
const said = (content: string, more?: Partial<ChatMessage>): ChatMessage => ({ role: 'assistant', content, ...more });
/**
 * INTERRUPTION finds this one by "se detuvo"; "Interrumpido" alone does not contain "interrup".
 */
const CUT = said('⚠ Interrumpido — se detuvo antes de terminar.');
const ACTED = said('⚠ Interrumpido — este intento ya ejecutó acciones reales, así que no se reanuda.');
/**
 * "Try again" fits INTERRUPTION as well, so it is the LIMIT pattern that keeps restartErrorAt at
 * -1 here.
 */
const LIMIT = said('⚠ Usage limit reached. Try again later.');

// Numbers are indexes into the whole history, skipped notes included: with a note on both sides of
// the cut, the cut is still at 2.
test.each<[name: string, history: ChatMessage[], restart: number, resumable: ReturnType<typeof resumableErrorAt>]>([
  ['a cut task', [TASK, CUT], 1, 1],
  ['one with notes of the application', [TASK, NOTE, CUT, NOTE], 2, 2],
  ['one that was cut twice', [TASK, CUT, CUT], -1, 2],
  ['one that was cut after it had acted', [TASK, ACTED], -1, 'unsafe'],
  ['one that had acted in an earlier try', [TASK, ACTED, CUT], -1, 'unsafe'],
  ['one that is marked', [TASK, { ...CUT, _unsafe: true }], -1, 'unsafe'],
  ['one whose card was given up since', [TASK, { ...CUT, appRk: 'a|1' }], -1, 1],
  ['one whose cards were all taken back', [{ ...TASK, _taskRetired: true }, CUT], -1, 1],
  ['one that the user had stopped', [{ ...TASK, _taskStopped: true }, CUT], -1, 1],
  ['a limit, which has a wait of its own', [TASK, LIMIT], -1, 1],
  ['an error of the task itself', [TASK, said('⚠ Falta el fichero')], -1, 1],
  ['an error after an answer', [TASK, said('Hecho'), CUT], -1, undefined],
  ['an answer', [TASK, said('El socket se quedó atascado')], -1, undefined],
  ['a task without an answer', [TASK], -1, undefined],
  [
    'a cut task of the other person',
    [said('Hecho'), { ...TASK, _shared: true }, { ...CUT, _shared: true }],
    -1,
    undefined,
  ],
  ['a cut task, and a word of the other person', [TASK, CUT, { ...TASK, _shared: true }], 1, 1],
  ['nothing', [], -1, undefined],
])('a chat that ends on %s', (_name, history, restart, resumable) => {
  expect([restartErrorAt(history), resumableErrorAt(history)]).toEqual([restart, resumable]);
});
