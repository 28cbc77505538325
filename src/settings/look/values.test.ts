import { expect, test } from 'vitest';
import type { KeyValueStorage } from '../../base/storage.ts';
import { readHistory, storeHistory } from './history.ts';
import { appearanceOf, DEF, hexColour, readAppearance, repairBlueText } from './values.ts';

const storageOf = (held: Record<string, string>) =>
  ({
    getItem: (key) => held[key] ?? null,
    setItem: (key, value) => void Object.assign(held, { [key]: value }),
  }) as KeyValueStorage;

test.each<[Record<string, string>, string]>([
  [{}, '#e8e8e8'],
  [{ textColor: '#0000FF' }, '#e8e8e8'],
  [{ textColor: '#0000fe' }, '#0000fe'],
  [{ textColor: '#0000ff', fixBlueText1: '1' }, '#0000ff'],
])('the repair of %j leaves the text %s, and never runs again', (held, colour) => {
  const storage = storageOf(held);
  repairBlueText(storage);
  expect([readAppearance(storage).textColor, held.fixBlueText1]).toEqual([colour, '1']);
});

test('a snapshot gives neither background nor surface, and what it lacks is the default', () => {
  const snapshot = { size: '20', leading: {}, accent: '', bg: '#000000', surface: '#ffffff', other: 'x' };
  expect([appearanceOf(snapshot), appearanceOf(null)]).toEqual([{ ...DEF, size: '20' }, DEF]);
});

test.each([
  ['#AbCdEf', '#abcdef'],
  ['00ff00', '#00ff00'],
  ['#abc', undefined],
  ['abcdef0', undefined],
  ['#abcdeg', undefined],
])('the box text %s is the colour %s', (text, colour) => expect(hexColour(text)).toBe(colour));

test.each(['{', '{"size":"20"}', '[null,3]'])('the stack %s counts as empty', (text) => {
  expect(readHistory(storageOf({ apUndo: text, apRedo: text }))).toEqual({ apUndo: [], apRedo: [] });
});

test.each([
  [41, 1],
  [39, 0],
])('a stack of %i is written without its oldest %i', (length, dropped) => {
  const storage = storageOf({});
  const stack = Array.from({ length }, (_, size) => ({ ...DEF, size: String(size) }));
  storeHistory(storage, { apUndo: [...stack], apRedo: [...stack] });
  expect(readHistory(storage)).toEqual({ apUndo: stack.slice(dropped), apRedo: stack.slice(dropped) });
});
