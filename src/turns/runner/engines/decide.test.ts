/*
 * Checks the pure rules by which a turn that failed for its engine leads to an update, another try
 * or a closing note. The tables follow the order in which those rules are used: read the versions
 * out of the error, compare them, see whether an update is due, then choose the step. The time is
 * passed in as a number, so no chat, clock or timer is involved.
 */
import { expect, test } from 'vitest';
import { HOUR } from '../../../base/durations.ts';
import { decide, isLower, isUpdateDue, type Known, type Step, versionsIn } from './decide.ts';

test('a failure tells with which version the turn ran, and which one it needs', () => {
  const said = 'Claude Code 2.1.0 does not support this model; version 2.2.0 or newer is required.';
  expect(versionsIn(said)).toEqual({ ran: '2.1.0', needed: '2.2.0' });
  expect(versionsIn('issue with the selected model')).toEqual({ ran: '', needed: '' });
});

// Only the first three parts count, as numbers: 10 is above 9 where text order would say
// otherwise, '0-beta' reads as 0, and a fourth part is dropped. An unknown version is never lower
// nor higher.
test.each([
  ['2.1.9', '2.1.10', true],
  ['2.2', '2.2.0', false],
  ['2.2.0-beta', '2.2.1', true],
  ['2.2.0.1', '2.2.0.2', false],
  ['', '2.2.0', false],
  ['2.2.0', '', false],
])('%j is lower than %j: %s', (version, than, expected) => {
  expect(isLower(version, than)).toBe(expected);
});

const NOW = 10 * HOUR;
/**
 * Exactly one hour old, which still holds an update back; one millisecond more makes it due.
 */
const LAST = { model: 'a', at: NOW - HOUR, enCurso: false, version: '2.2.0' };

test.each<[name: string, last: typeof LAST | undefined, ran: string, needed: string, isDue: boolean]>([
  ['for the first time', undefined, '', '', true],
  ['once more within the hour', LAST, '2.2.0', '', false],
  ['later', { ...LAST, at: NOW - HOUR - 1 }, '2.2.0', '', true],
  ['for another model', { ...LAST, model: 'b' }, '', '', true],
  ['while its update runs', { ...LAST, enCurso: true }, '', '', true],
  ['on a newer engine than the updated one', LAST, '2.2.1', '', true],
  ['on an older engine than it needs', LAST, '2.1.0', '2.2.0', true],
  ['after an update that told no version', { ...LAST, version: '' }, '', '2.2.0', true],
])('a model that fails %s updates its engine', (_name, last, ran, needed, isDue) => {
  expect(isUpdateDue(last, { model: 'a', ran, needed }, NOW)).toBe(isDue);
});

/**
 * With `needed` empty and `isListed` left out the model is unproven, so a row that adds neither
 * reaches 'askHouse' unless the engine is new, untried and the chat may go on.
 */
const UPDATED = { ran: '', needed: '', installed: '2.2.0', isUpdated: true, isTried: false, mayGoOn: true };

test.each<[name: string, known: Partial<Known>, step: Step]>([
  ['a new engine', {}, 'runAgain'],
  ['a new engine of unknown version', { installed: '', needed: '2.2.0' }, 'runAgain'],
  ['an engine that was updated earlier', { isUpdated: false }, 'askHouse'],
  ['an engine that was updated earlier, and a model that is offered', { isUpdated: false, isListed: true }, 'runAgain'],
  ['an engine that was updated earlier for it', { isUpdated: false, needed: '2.2.0' }, 'runAgain'],
  ['an engine that has failed', { isTried: true }, 'askHouse'],
  ['an engine that has failed, and a model that is gone', { isTried: true, isListed: false }, 'tellRetired'],
  ['an engine that has failed, and a model that is offered', { isTried: true, isListed: true }, 'tellFailing'],
  ['an engine that stays too old', { needed: '2.3.0' }, 'tellOutdated'],
  ['another engine than the new one', { isTried: true, ran: '2.1.0', needed: '2.2.0' }, 'tellOtherRan'],
  ['a chat that may not go on', { mayGoOn: false, needed: '2.2.0' }, 'tellReady'],
  ['a chat that may not go on, and an unproven model', { mayGoOn: false }, 'askHouse'],
])('after an update: %s', (_name, known, step) => {
  expect(decide({ ...UPDATED, ...known })).toBe(step);
});
