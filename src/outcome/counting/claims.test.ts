/*
 * Feeds written replies to claimsOf and compares the reports, the ids of finished cards and the
 * remaining text. A count that cannot be read is expected as NaN and not as a missing report, so a
 * broken report still takes its key in the map.
 */
import { expect, test } from 'vitest';
import type { ProgressReport } from '../../plans/records.ts';
import { claimsOf } from './claims.ts';

const report = (counts: string, name = '') => `@@ZUV:progreso:${name}${counts}@@`;

// Separators are dropped wherever they stand between digits, so "1.5" reads as 15, while "1..5"
// fails the pattern. 9007199254740993 lies above the largest safe integer, 9007199254740991, and
// counts as unreadable. A third part, as in a date, spoils only the total.
test.each<[written: string, done: number, total: number]>([
  ['40/2.000', 40, 2000],
  ['40/2,000', 40, 2000],
  [' 1 234 / 2\u202f000 ', 1234, 2000],
  ['1\u00a0000/1.000.000', 1000, 1_000_000],
  ['1.5/3', 15, 3],
  ['1..5/3', Number.NaN, 3],
  ['-1/3', Number.NaN, 3],
  ['<done>/<total>', Number.NaN, Number.NaN],
  ['12/05/2026', 12, Number.NaN],
  ['40', 40, Number.NaN],
  ['1/9007199254740993', 1, Number.NaN],
  ['٤/10', Number.NaN, 10],
])('the count "%s"', (written, hechos, total) => {
  expect(claimsOf(report(written)).reports.get('')).toEqual({ hechos, total });
});

// Reports on one key are folded in order. After 20 and then 10 the stored count is NaN, and since
// 30 >= NaN is false, no later report can bring the count back.
test.each<[what: string, reply: string, expected: Record<string, ProgressReport>]>([
  [
    'a title, and a note that holds bars',
    report('1/3|Fichas|a|b'),
    { '': { hechos: 1, total: 3, titulo: 'Fichas', nota: 'a|b' } },
  ],
  [
    'one for each name',
    report('1/3', '[k1]:') + report('2/3', '[k2]:'),
    { k1: { hechos: 1, total: 3 }, k2: { hechos: 2, total: 3 } },
  ],
  [
    'the later one, when it goes on',
    report('10/100') + report('20/100|x'),
    { '': { hechos: 20, total: 100, titulo: 'x' } },
  ],
  ['none that goes back', report('20/100') + report('10/100'), { '': { hechos: Number.NaN, total: Number.NaN } }],
  [
    'none that changes its total',
    report('10/100') + report('20/200'),
    { '': { hechos: Number.NaN, total: Number.NaN } },
  ],
  [
    'none ever after',
    report('20/100') + report('10/100') + report('30/100'),
    { '': { hechos: Number.NaN, total: Number.NaN } },
  ],
  ['nothing inside a fence', `\`\`\`\n${report('1/3')}\n\`\`\``, {}],
  ['nothing with an address in it', report('1/3|Fichas|yo@casa.es'), {}],
])('a reply reports %s', (_what, reply, expected) => {
  expect(Object.fromEntries(claimsOf(reply).reports)).toEqual(expected);
});

test('a reply calls cards done outside fences, each once, and is left without that', () => {
  // This declaration must survive in the text and stay out of the ids, because a fence only quotes
  // it.
  const quoted = '\n```\n@@ZUV:kanban_done:[k3]@@\n```\n';
  const { doneIds, text } = claimsOf(
    `A @@ZUV:kanban_done:[k1]@@B @@ZUV:kanban_done:k2@@${quoted}@@ZUV:kanban_done:[k1]@@`,
  );
  expect(doneIds).toEqual(['k1', 'k2']);
  expect(text).toBe(`A B ${quoted}`);
});
