import { expect, test } from 'vitest';
import { TASK_DEPENDENCY } from './protocol.ts';

test('every member takes missing arguments for empty ones', () => {
  const { outsideCode, ...members } = TASK_DEPENDENCY;
  expect(outsideCode(null, (stretch) => stretch)).toBe('');
  for (const [name, member] of Object.entries(members)) expect(member, name).not.toThrow();
});
