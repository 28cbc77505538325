import { expect, test } from 'vitest';
import { placesInView } from './places.ts';

test.each([
  ['a panel that is not there yet takes no chat off the list', ['a', 'b'], ['a'], false, ['a', 'b']],
  ['a chat that opens meanwhile joins it', ['a', 'b'], ['c'], false, ['a', 'b', 'c']],
  ['a chat that the user closed leaves it', ['a', 'b'], ['a'], true, ['a']],
])('%s', (_name, saved, live, allowBlank, expected) => {
  expect(placesInView({ panels: saved }, live, () => true, allowBlank)).toEqual(expected);
});
