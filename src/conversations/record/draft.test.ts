/*
 * Checks how a composer's text is divided between two chats: only words added behind the unchanged
 * earlier text go to the next one.
 */
import { expect, test } from 'vitest';
import { splitDraft } from './draft.ts';

test.each([
  ['nothing changed', 'para a', 'para a', 'para a', ''],
  ['the user wrote on', 'para a', 'para aHola', 'para a', 'Hola'],
  ['the first words came', '', 'Hola', '', 'Hola'],
  ['the old words were edited', 'para a', 'para ti', 'para ti', ''],
])('%s since the other chat was asked for', (_, atStart, now, left, next) => {
  expect(splitDraft(atStart, now)).toEqual({ left, next });
});
