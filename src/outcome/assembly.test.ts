/*
 * Checks how stored units and the current reply become one deliverable. Each case builds a history
 * with `unit`, `rejection` and `block`, and names in `kept` the stored texts that must survive
 * before the reply. The last tests turn to `reviewedDeliveries`, which cuts excerpts from the same
 * kind of history.
 */
import { expect, test } from 'vitest';
import type { ChatMessage } from '../conversations/records.ts';
import type { DeliveryScope } from '../conversations/reply-fields.ts';
import { assemble, contiene, harnessRedriven } from './assembly.ts';
import { reviewedDeliveries } from './excerpts.ts';

/**
 * A and B differ in the card alone, so a case that tells them apart tests neither the owner nor
 * the run.
 */
const A = { owner: 't', cardId: 'a', executionId: '1' };
const B = { owner: 't', cardId: 'b', executionId: '1' };
const ASKED: ChatMessage = { role: 'user', content: 'Go' };
/**
 * As the last message of the user, it makes the turn one that the application asked for. An
 * ordinary `ASKED` after it ends that.
 */
const REDRIVEN: ChatMessage = { ...ASKED, _hidden: true, _redrive: true };
/**
 * Must be exactly `false`. With `true` the unit is a part, and without the field a pause, and
 * neither gives way merely because the answer is asked for again.
 */
const WHOLE = { _deliveryReported: false };

/**
 * Without `scopes` this is an old message that names only its owner. `fields` comes last and may
 * override anything, even the role.
 */
function unit(text: string, scopes?: DeliveryScope[], fields?: Partial<ChatMessage>): ChatMessage {
  return { role: 'assistant', content: text, _deliveryScopes: scopes, _countedDraftOwners: ['t'], ...fields };
}
const rejection = (fields: Partial<ChatMessage>): ChatMessage => ({ role: 'assistant', content: 'Bad', ...fields });
/**
 * The id in brackets is the `cardId`, which ties the text to one scope when several are wanted.
 */
const block = (id: string, text: string) => `@@ZUV:delivery:[${id}]@@\n${text}\n@@ZUV:end_delivery@@\n`;

interface Case {
  history: ChatMessage[];
  /**
   * Left out, it becomes `[A]`; null is passed on as it is, and then the owners decide.
   */
  scopes?: DeliveryScope[] | null;
  owners?: string[];
  text?: string;
  /**
   * Reports are looked for here and, when it is missing, in `text`.
   */
  raw?: string;
  /** The stored texts that stand before the current one. */
  kept: string[];
}

// In the case of the fuller unit, "one" and "two" are kept at first. "one more" contains "one" and
// pushes it out, taking its own place at the end, and "more" is skipped because "one more" already
// holds it: "two", "one more" remain. With the line ends, "x \r\ny" is compared as "x\ny" and is
// found in the reply, while "x\n y" keeps its indentation and therefore stays. A plain "now" is
// invalid for two cards, as it has no blocks, so it replaces nothing.
test.each(
  Object.entries<Case>({
    'parts in their order, and only live units of the turn': {
      history: [
        unit('ignored', [A], { _deliveryChunk: ' one ' }),
        unit('superseded', [A], { _deliverySuperseded: true }),
        unit('other card', [B]),
        unit('other run', [{ ...A, executionId: '0' }]),
        unit('other task', [{ ...A, owner: 'u' }]),
        unit('more cards', [A, B]),
        unit('of the user', [A], { role: 'user' }),
        unit('two', [A]),
      ],
      kept: ['one', 'two'],
    },
    'a fuller unit replaces an earlier one, and a lesser adds nothing': {
      history: [unit('one', [A]), unit('two', [A]), unit('one more', [A]), unit('more', [A])],
      kept: ['two', 'one more'],
    },
    'equal texts of two cards both stay': {
      history: [unit('ok', [A]), unit('ok', [B])],
      scopes: [A, B],
      kept: ['ok', 'ok'],
    },
    'the reply contains a unit but for line ends, not but for indentation': {
      history: [unit('x \r\ny', [A]), unit('x\n y', [A])],
      text: 'x\ny\nz',
      kept: ['x\n y'],
    },
    'an invalid reply replaces nothing': { history: [unit('now', [A])], scopes: [A, B], kept: ['now'] },
    'not even by its sound block': {
      history: [unit('one', [A])],
      scopes: [A, B],
      text: block('a', 'one more'),
      kept: ['one'],
    },
    "a block replaces only its own card's unit": {
      history: [unit('one', [A]), unit('one', [B])],
      scopes: [A, B],
      text: block('a', 'one more') + block('b', 'two'),
      kept: ['one'],
    },
    'a whole answer that is asked for again is replaced, parts and pauses are not': {
      history: [
        unit('whole', [A], WHOLE),
        unit('part', [A], { _deliveryReported: true }),
        unit('pause', [A]),
        REDRIVEN,
      ],
      raw: 'now @@ZUV:progreso:[b]:1/2@@',
      kept: ['part', 'pause'],
    },
    'a report keeps it': {
      history: [unit('whole', [A], WHOLE), REDRIVEN],
      raw: 'now @@ZUV:progreso:[a]:1/2@@',
      kept: ['whole'],
    },
    'also one in the text, when no raw reply is given': {
      history: [unit('whole', [A], WHOLE), REDRIVEN],
      text: 'now @@ZUV:progreso:1/2@@',
      kept: ['whole'],
    },
    'and a block for more tasks than it had': {
      history: [unit('whole', [A], WHOLE), REDRIVEN],
      scopes: [A, { ...A, owner: 'u' }],
      text: block('a', 'now'),
      kept: ['whole'],
    },
    'and so does a turn of the user': { history: [REDRIVEN, unit('whole', [A], WHOLE), ASKED], kept: ['whole'] },
    "an owner's rejection removes all before it, also when it is superseded": {
      history: [
        unit('one', [A]),
        rejection({ _reviewRejectedOwners: ['t'], _deliverySuperseded: true }),
        unit('two', [A]),
      ],
      kept: ['two'],
    },
    "a card's rejection spares the other card": {
      history: [unit('one', [A]), unit('two', [B]), rejection({ _reviewRejectedScopes: [A] })],
      scopes: [A, B],
      kept: ['two'],
    },
    'an old unit belongs to the only card of its owner': { history: [unit('old')], kept: ['old'] },
    'but not to one of several': { history: [unit('old')], scopes: [{ ...A, grouped: true }], kept: [] },
    'without scopes the owner decides': {
      history: [unit('old'), unit('no'), unit('foreign', [A], { _countedDraftOwners: ['u'] }), unit('now', [A])],
      scopes: null,
      kept: ['old', 'now'],
    },
    'a whole answer of the only owner is replaced too': {
      history: [unit('whole', undefined, WHOLE), REDRIVEN],
      scopes: null,
      kept: [],
    },
    'and with two owners the reply replaces nothing': {
      history: [unit('no')],
      scopes: null,
      owners: ['t', 'u'],
      kept: ['no'],
    },
  }),
)('%s', (_name, { history, scopes = [A], owners = ['t'], text = 'now', raw, kept }) => {
  // The reply comes last and unchanged, with the markers of its blocks still in it, since only the
  // comparison looks inside them.
  expect(assemble(text, history, owners, scopes, raw)).toBe([...kept, text].join('\n\n'));
});

// Each inner array is one list of arguments, so the stored values are a string, an object and a
// list holding null. They must throw, because skipping the unit would silently shorten the
// deliverable.
test.each([['a'], [{}], [[null]]])('stored scopes of the shape %j stop the assembly', (stored) => {
  expect(() => assemble('now', [unit('one', stored as never)], ['t'], [A])).toThrow();
});

test('nothing contains an empty text, and nobody re-drove an empty history', () => {
  // " \n" is trimmed to nothing, which counts as contained nowhere. In the second pair the tab and
  // the carriage return at the line end go, and so does the leading space, which leaves "a\nb"
  // within "a\nb c".
  expect([contiene('a', ' \n'), contiene('a\t\r\nb c', ' a\nb'), harnessRedriven([])]).toEqual([false, true, false]);
});

test('excerpts share one cap of words between the cards', () => {
  const history = [unit('one\ntwo', [A])];
  const reply = block('b', 'three  four') + block('a', 'five');
  const excerpts = (count?: number) =>
    reviewedDeliveries(reply, history, ['t'], [A, B], count).map(({ text, scopes }) => [scopes[0]?.cardId, text]);
  // Of three words the stored unit takes two, so one is left for card b and none for "five". An
  // excerpt under a cap that cuts loses its line breaks; with five, exactly the number there is,
  // every text keeps its own spacing.
  expect(excerpts(3)).toEqual([
    ['a', 'one two'],
    ['b', 'three'],
  ]);
  expect(excerpts(5)).toEqual([
    ['a', 'one\ntwo'],
    ['b', 'three  four'],
    ['a', 'five'],
  ]);
});

test('an excerpt that is no literal piece of the deliverable is refused', () => {
  // `toThrow` looks for a piece of the message, so the two endings tell which of the checks
  // refused.
  expect(() => reviewedDeliveries('One. Verify your age. Two.', [], ['t'], [A])).toThrow('a scoped chunk.');
  expect(() => reviewedDeliveries('a @@ZUV:x@@ b', [unit('```', [A])], ['t'], [A])).toThrow('an approved part.');
});
