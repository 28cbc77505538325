/*
 * Checks that a read of the store is neither started during a save nor believed after one crossed
 * it.
 */
import { expect, test } from 'vitest';
import { onItsWay, readUpToDate } from './store-calls.ts';

test('a reading waits for the saves under way, failed ones too, and is repeated when one crosses it', async () => {
  const log: string[] = [];
  async function save(name: string, fails = false): Promise<void> {
    await new Promise(setImmediate);
    log.push(name);
    if (fails) throw new Error('roto');
  }
  onItsWay(save('first save', true)).catch(() => {});
  const answer = await readUpToDate(async () => {
    log.push('read');
    // Starts a save during the first read only; that read's answer, 2, is dropped, and the second
    // gives 4.
    if (log.length === 2) void onItsWay(save('crossing save'));
    return log.length;
  });
  expect([answer, log]).toEqual([4, ['first save', 'read', 'crossing save', 'read']]);
});
