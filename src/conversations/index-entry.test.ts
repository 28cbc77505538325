/*
 * Checks how `lightConv` turns a stored chat into its index entry. Each case gives a partial chat
 * and only the fields in which its entry differs from a blank one. Error, summary and question are
 * the derived ones, read from the messages, and the small message lists below are shared by those
 * cases.
 */
import { expect, test } from 'vitest';
import { task, waitingFor } from '../../test/tasks.ts';
import { COMPACT_MARKER, lightConv } from './index-entry.ts';
import type { ChatMessage, Conversation } from './records.ts';

const answer = (content: string, more?: object): ChatMessage => ({ role: 'assistant', content, ...more });

/**
 * The mark and the spaces around it are cut before the limit applies, so 120 of the 130 letters
 * remain.
 */
const FAILED = [answer(`  ⚠  ${'e'.repeat(130)}`)];
/**
 * None of these counts as a newer answer, so the search for an error goes on past all three to the
 * failure.
 */
const SKIPPED: ChatMessage[] = [answer(COMPACT_MARKER), answer('x', { _system: true }), { role: 'user', content: 'x' }];
const SUMMED = [answer('', { appSummary: 'older' }), answer('', { appSummary: 'newer' }), answer('')];
const STUCK = { stuckRestarts: 2, stuckJudged: 1, stuckTold: true };

// A stored `lastError` of null is not derived again, since the default applies to undefined alone;
// an empty `lastSummary` is still looked up.
test.each<[string, object, object]>([
  ['leaves out what is unset or foreign', { kind: 'x', orchA: 1, pendingActs: [], waitingForUser: false }, {}],
  [
    'carries what is set',
    { folder: null, userStopped: 1, lastModels: ['m'] },
    { folder: null, userStopped: 1, lastModels: ['m'] },
  ],
  ['carries the stuck budget over a restart', STUCK, STUCK],
  ["derives an old record's error", { messages: [...FAILED, ...SKIPPED] }, { lastError: 'e'.repeat(120) }],
  ['forgets an error that an answer followed', { messages: [...FAILED, answer('fine')] }, {}],
  ['trusts a stored empty error', { messages: FAILED, lastError: null }, {}],
  ['finds the newest summary', { messages: SUMMED, lastSummary: '' }, { lastSummary: 'newer' }],
  [
    'holds what the chat asks, cards apart',
    {
      waitingForUser: true,
      messages: [
        task('Puerta', waitingFor([])),
        task('Mesa', waitingFor(['k1'])),
        task('Silla', { ...waitingFor([]), _taskStopped: true }),
      ],
    },
    { waitingForUser: true, question: { text: '¿Cuál?', at: 10 } },
  ],
  [
    'names the newest question first, also beside one whose record was edited by hand',
    {
      waitingForUser: true,
      messages: [
        task('Silla', { _taskWaitingUser: { reason: '¿Roja?', entries: {} } as never }),
        task('Puerta', waitingFor([])),
      ],
    },
    { waitingForUser: true, question: { text: '¿Cuál?\n¿Roja?', at: 10 } },
  ],
  ['prefers the stored summary', { messages: SUMMED, lastSummary: 'stored' }, { lastSummary: 'stored' }],
])('the index entry %s', (_, stored, expected) => {
  const blank = { id: 'a', titleCustom: false, updatedAt: 0, lastError: '', state: '' };
  // The strict comparison also fails on a key set to undefined, so an unset field must be absent.
  expect(lightConv({ id: 'a', ...stored } as Conversation)).toStrictEqual({ ...blank, ...expected });
});
