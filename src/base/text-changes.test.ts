import { expect, test } from 'vitest';
import { randomFrom } from '../../test/random.ts';
import { changePieces, changesIn, joinParts } from './text-changes.ts';

const CARDS = 800;
const BLOCK = 1024;

const { below, pick } = randomFrom(1);

const cardOf = (id: number, length: number) => ({ id: `k${id}`, text: '📞'.repeat(length), state: below(100) });

type Card = ReturnType<typeof cardOf>;

const EDITS: Record<string, (cards: Card[]) => unknown> = {
  nothing: () => {},
  'a longer card': (cards) => Object.assign(pick(cards), { text: 'ñ'.repeat(below(300)) }),
  'a new card': (cards) => cards.splice(below(CARDS), 0, cardOf(CARDS, below(300))),
  'a card less': (cards) => cards.splice(below(CARDS), 1),
  'a card in another place': (cards) => cards.splice(below(CARDS), 0, ...cards.splice(below(CARDS), 1)),
  'ten cards': (cards) => {
    for (let n = 0; n < 10; n++) pick(cards).state = 1000 + n;
  },
};

test.each(Object.entries(EDITS))('%s is told by little, and joins to the whole text', (_, edit) => {
  for (let round = 0; round < 5; round++) {
    const cards = Array.from({ length: CARDS }, (_, id) => cardOf(id, below(300)));
    const textOf = (rev: number) => JSON.stringify({ rev, cards });
    const known = textOf(9);
    edit(cards);
    const text = textOf(10);
    const parts = changesIn(text, known, BLOCK);
    expect(joinParts(known, JSON.parse(JSON.stringify(parts)))).toBe(text);
    expect(parts.filter((part) => typeof part === 'string').join('').length).toBeLessThan(30 * BLOCK);
    expect(joinParts(known, changesIn(text, known))).toBe(text);
    const cuts = [0, below(known.length), known.length].sort((a, b) => a - b);
    const pieces = cuts.map((cut, at) => known.slice(cut, cuts[at + 1]));
    expect(changePieces(pieces, parts).join('')).toBe(text);
  }
});

test('texts that have nothing in common, or are empty', () => {
  const texts = ['', 'a', '📞'.repeat(5000), 'x'.repeat(70_000), `x${'📞'.repeat(5000)}`];
  for (const text of texts) {
    for (const known of texts) expect(joinParts(known, changesIn(text, known, BLOCK))).toBe(text);
  }
});

test('thousands of changed cards take one pass, not one each', () => {
  const textOf = (state: string) =>
    JSON.stringify(Array.from({ length: 5000 }, (_, id) => ({ id: `k${id}`, text: 'hola '.repeat(100), state })));
  const [known, text] = [textOf('idle'), textOf('running')];
  const before = process.cpuUsage();
  expect(joinParts(known, changesIn(text, known, BLOCK))).toBe(text);
  expect(process.cpuUsage(before).user / 1000).toBeLessThan(400);
});
