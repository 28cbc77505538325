import { expect, test } from 'vitest';
import type { ChatMessage } from '../records.ts';
import { muestraBorradorConAcciones } from './repairs.ts';

test('only a rejected reply that acted is shown again', () => {
  const rejected = { role: 'assistant' as const, content: 'a', _hidden: true, _reviewRejectedOwners: ['t'] };
  const history: ChatMessage[] = [
    { ...rejected, toolActions: ['rm'] },
    { ...rejected, toolActions: [] },
    { ...rejected, toolActions: ['rm'], _reviewRejectedOwners: undefined },
    { ...rejected, toolActions: ['rm'], role: 'user' },
  ];
  expect(muestraBorradorConAcciones(history)).toBe(1);
  expect(history.map(({ _hidden }) => _hidden)).toEqual([undefined, true, true, true]);
});
