/*
 * Runs the catalog pass on a manual clock against three mocked lists, to pin when houses are asked
 * and what counts as a change. Each mock starts with one model that the curated lists lack, so the
 * first pass always changes the catalog.
 */
import { expect, test, vi } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { MINUTE } from '../../base/durations.ts';
import type { ModelEntry } from '../records.ts';
import { createCatalog, modelName } from './catalog.ts';
import { createCatalogPass } from './live-lists.ts';

function setUp() {
  const list = (id: string) => vi.fn(async (): Promise<ModelEntry[]> => [{ id }]);
  const api = { codexModels: list('gpt-6'), grokModels: list('grok:grok-5'), claudeModels: list('claude-opus-6') };
  const [catalog, clock] = [createCatalog(), manualClock()];
  return { api, catalog, clock, pass: createCatalogPass(catalog, { api, clock, ensureSelectedModel() {} }) };
}

test('callers share a pass, and only a list that reads differently is a change', async () => {
  const { api, catalog, clock, pass } = setUp();
  // Both calls get the result of one running pass, which is why each reports the change.
  expect(await Promise.all([pass(), pass()])).toEqual([{ changed: true }, { changed: true }]);
  expect(catalog.grok.models.at(-1)?.name).toBe('Grok 5');
  // One millisecond before the ten minutes are over, the pass answers without asking anyone.
  await clock.advance(10 * MINUTE - 1);
  expect(await pass()).toEqual({ changed: false });
  expect(api.claudeModels).toHaveBeenCalledTimes(1);

  await clock.advance(1);
  expect(await pass()).toEqual({ changed: false });
  await clock.advance(10 * MINUTE);
  api.claudeModels.mockResolvedValue([{ id: 'claude-opus-6', name: 'Opus Seis' }]);
  expect(await pass()).toEqual({ changed: true });
  expect(modelName(catalog, 'claude-opus-6')).toBe('Opus Seis');
});

test('a failed, empty or senseless answer leaves its house as it was', async () => {
  const { api, catalog, clock, pass } = setUp();
  await pass();
  const before = structuredClone(catalog);
  api.codexModels.mockRejectedValue(new Error('offline'));
  api.grokModels.mockResolvedValue([]);
  // Null is no record and the id 5 is no text, so nothing usable remains and the old list stays.
  api.claudeModels.mockResolvedValue([null, { id: 5 }] as never);
  await clock.advance(10 * MINUTE);
  expect(await pass()).toEqual({ changed: false });
  expect(catalog).toEqual(before);
});

test('a silent house is asked again five times soon, then seldom; one full pass gives the five back', async () => {
  const { api, clock, pass } = setUp();
  const askedAt: number[] = [];
  let minute = 0;
  api.grokModels.mockImplementation(async () => {
    askedAt.push(minute);
    return minute === 15 ? [{ id: 'grok:grok-5' }] : [];
  });
  for (; minute <= 27; minute++) {
    await pass();
    await clock.advance(MINUTE);
  }
  // The questions at minutes 0 to 4 each earn a wait of one minute. The sixth miss, at 5, brings
  // the wait of ten, and so does the full pass at 15. That pass also resets the count, so the miss
  // at 25 is followed by short waits again.
  expect(askedAt).toEqual([0, 1, 2, 3, 4, 5, 15, 25, 26, 27]);
});
