/*
 * Checks which card ids a single message yields, with and without the two switches that let in
 * waiting and parked cards. Each row gives the expected ids in order, so the table also fixes that
 * carried cards come before the one named in the text.
 */
import { expect, test } from 'vitest';
import { memoryBoard, openRunner } from '../../../test/runner.ts';
import { card, task, waitingFor } from '../../../test/tasks.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const board = Object.assign(memoryBoard([card('c1'), card('c2'), card('parked', { column: 'review' })]), {
  // The pattern spans the whole text, so "azul. Tablero [c9]" names no card unless the answer
  // "azul." is first split off.
  parseKbTaskText(text: string) {
    const id = /^Tablero \[(\w+)\]$/.exec(text)?.[1];
    return id ? { id, title: '', body: '' } : null;
  },
});
const { taskCardIds } = openRunner({ board }).runner.tasks;

/**
 * c1 stands in two lists and must come out once, at its first place. c3 is not on the board and
 * still counts, as it is not parked.
 */
const everything = { _ownedCardIds: ['c1'], kbCardIds: ['c2', 'c1'], kbCard: 'c3' };
const further = { _waitReplyApplied: true, _waitReplyTask: 'Tablero [c9]' };

test.each<[what: string, ids: string[], message: ChatMessage, withWaiting?: boolean, withParked?: boolean]>([
  ['those that it carries or names', ['c1', 'c2', 'c3', 'c9'], task('Tablero [c9]', everything)],
  ['only the one of the task behind an answer', ['c9'], task('azul. Tablero [c9]', { ...everything, ...further })],
  ['none that another person names', [], { ...task('Tablero [c9]'), _shared: true }],
  ['none that it has lost', ['c2', 'c3'], task('A', { ...everything, _retiredCardIds: ['c1'] })],
  ['none that waits', ['c2', 'c3'], task('A', { ...everything, ...waitingFor(['c1']) })],
  ['also those that wait, if asked for', ['c1', 'c2', 'c3'], task('A', { ...everything, ...waitingFor(['c1']) }), true],
  ['none that is parked', [], task('A', { kbCard: 'parked' }), true],
  ['also those that are parked, if asked for', ['parked'], task('A', { kbCard: 'parked' }), false, true],
])('of the cards of a task: %s', (_what, ids, message, withWaiting, withParked) => {
  expect(taskCardIds([message], withWaiting, withParked)).toEqual(ids);
});
