/*
 * Checks what the view makes of skills, icons and the catalog, without a page. The groups are
 * compared with their order, the icons with the exact address they lead to, and the catalog by the
 * names it finds.
 */
import { expect, test } from 'vitest';
import type { SkillEntry } from '../../channels.ts';
import { groupsOf, iconOf, isInstalled, offersFor, type SkillFilter } from './shown.ts';

const skill = (name: string, rest: Partial<SkillEntry> = {}): SkillEntry => ({
  name,
  dir: name,
  desc: '',
  icon: '',
  category: '',
  origin: 'propia',
  ...rest,
});

/**
 * The categories include a blank one and one with spaces around it: the first becomes
 * `Uncategorized`, the second joins `Quality`.
 */
const SKILLS = [
  skill('sin-grupo', { category: ' ' }),
  skill('Revisor', { category: 'Quality', desc: 'Lee cada PDF', origin: 'importada' }),
  skill('pruebas', { category: ' Quality ' }),
  skill('guía', { category: 'ábaco', desc: 'De un pdf' }),
  skill('manual', { category: 'Docs', origin: 'importada' }),
];

// `ábaco` comes before `Docs` because names are compared by locale; by character code it would
// come last. The text must occur in one piece, so `pdf de` does not find `De un pdf`.
test.each<[string, SkillFilter, Record<string, string[]>]>([
  [
    'no filter',
    { text: '' },
    { ábaco: ['guía'], Docs: ['manual'], Quality: ['Revisor', 'pruebas'], Uncategorized: ['sin-grupo'] },
  ],
  ['a text of names and descriptions', { text: 'pdf' }, { ábaco: ['guía'], Quality: ['Revisor'] }],
  ['the name of a category', { text: 'quality' }, { Quality: ['Revisor', 'pruebas'] }],
  ['an origin', { text: '', origin: 'importada' }, { Docs: ['manual'], Quality: ['Revisor'] }],
  ['both', { text: 'pdf', origin: 'importada' }, { Quality: ['Revisor'] }],
  ['nothing that fits', { text: 'pdf de' }, {}],
])('the groups for %s', (_name, filter, expected) => {
  const groups = groupsOf(SKILLS, filter);
  // Compared as a list of pairs, since equality of objects would ignore the order of the groups.
  expect(groups.map(({ category, skills }) => [category, skills.map(({ name }) => name)])).toEqual(
    Object.entries(expected),
  );
});

test.each<[string, ReturnType<typeof iconOf>]>([
  ['', { glyph: '🧩' }],
  ['🔍', { glyph: '🔍' }],
  ['/a b/50% #1?.PNG', { glyph: '🧩', picture: 'file:///a%20b/50%25%20%231%3F.PNG' }],
  ['https://example.com/a.png', { glyph: '🧩' }],
  ['//example.com/a.png', { glyph: '🧩' }],
  ['javascript:a.svg', { glyph: '🧩' }],
])('the icon "%s"', (icon, expected) => {
  expect(iconOf(icon)).toEqual(expected);
});

test('the catalog is searched in every column, and an installed skill is known by its name', () => {
  expect(offersFor('')).toHaveLength(20);
  expect(offersFor('git').map(({ name }) => name)).toEqual(['commit-writer', 'changelog-writer', 'pr-describer']);
  // The first has a catalog name in other capitals and a foreign folder; the second has just the
  // folder `debugger`. Only the name counts, so the second does not mark an offer as installed.
  const installed = [skill('Test-Writer', { dir: 'other' }), skill('Mine', { dir: 'debugger' })];
  expect(offersFor('').flatMap((offer) => (isInstalled(offer, installed) ? offer.name : []))).toEqual(['test-writer']);
});
