import { expect, test } from 'vitest';
import type { ChatMessage } from '../../conversations/records.ts';
import { retiraNotasDeRevision } from './retired-notes.ts';

test('an agent is not told to act on the notes of a review that is over', () => {
  const history: ChatMessage[] = [
    { role: 'user', content: '[HOST REVIEW] repite la entrega', _verifier: true, _redrive: true },
    { role: 'assistant', content: '⚠ sin revisar', _reviewStatus: true },
    { role: 'user', content: '[HOST REVIEW] ¿qué es esto?' },
  ];
  expect(retiraNotasDeRevision(history)).toBe(history);
  expect(history).toEqual([
    { role: 'user', content: '[Retired internal note — no action needed.]', _verifier: true },
    { role: 'assistant', content: '(retired status note)', _reviewStatus: true },
    { role: 'user', content: '[HOST REVIEW] ¿qué es esto?' },
  ]);
});
