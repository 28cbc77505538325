/*
 * Checks that readSubtaskConfig falls back to the default separately for each switch without a
 * stored boolean.
 */
import { expect, test } from 'vitest';
import type { KeyValueStorage } from '../base/storage.ts';
import { readSubtaskConfig } from './subtasks.ts';

const DEFAULTS = { compact: true, nncheck: false, critic: false };

// In the fourth row "yes" is no boolean, so `critic` stays false, while the unknown `eta` is kept.
test.each([
  [null, DEFAULTS],
  ['{oops', DEFAULTS],
  ['[true]', DEFAULTS],
  ['{"compact":false,"critic":"yes","eta":true}', { ...DEFAULTS, compact: false, eta: true }],
  ['{"__proto__":{"critic":true}}', expect.objectContaining(DEFAULTS)],
])('the stored switches %s', (stored, tasks) => {
  const storage = { getItem: (key: string) => (key === 'subtaskTasks' ? stored : null) } as KeyValueStorage;
  expect(readSubtaskConfig(storage)).toEqual({ model: 'claude-haiku-4-5', tasks });
});
