import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { memoryStorage } from '../../../test/runner.ts';
import { openDraft } from './stored-draft.ts';

test('a long draft is not stored anew at each key, unless on a server, loses no more than a moment, and goes when it is sent', async () => {
  const clock = manualClock();
  const storage = memoryStorage();
  const { setItem } = storage;
  let writes = 0;
  storage.setItem = (key, value) => {
    writes++;
    setItem(key, value);
  };
  const open = (webMode: boolean) => openDraft({ storage, clock, api: { webMode } }, 'zuvDraft');
  const stored = () => open(false).stored;
  const draft = open(false);
  draft.change('Mira');
  expect(stored()).toBe('Mira');

  const log = 'x'.repeat(1_000_000);
  for (let key = 0; key < 100; key++) {
    draft.change(log + key);
    await clock.advance(50);
  }
  expect(writes).toBeLessThan(10);
  await clock.advance(1000);
  expect(stored() === `${log}99`).toBe(true);

  draft.change(`${log}!`);
  draft.flush();
  expect(stored() === `${log}!`).toBe(true);
  draft.change(`${log}!!`);
  draft.change('');
  await clock.advance(5000);
  expect(stored()).toBe('');

  open(true).change(log);
  expect(stored() === log).toBe(true);
});
