import { expect, test, vi } from 'vitest';
import { freshSubscriptionAvailability, subscriptionAlternativeAccountId } from './listing.ts';

const usable = { provider: 'claude', status: 'conectada', paused: false };
const listing = {
  accounts: [
    { ...usable, id: 1, paused: true },
    { ...usable, id: 2, status: 'caducada' },
    { ...usable, id: 3, provider: 'codex' },
    { ...usable, id: 9, provider: 'Claude', status: 'CONECTADA' },
    { ...usable, id: 4 },
  ],
};

test.each([
  [[], 9],
  [['9'], 4],
  [[9, 4], 0],
])("without %j the next account in the user's order is %i", (excluded, id) => {
  expect(subscriptionAlternativeAccountId(listing, 'claude', excluded)).toBe(id);
});

test('the saved listing stands in for a service that cannot be heard, and for nothing else', async () => {
  const save = vi.fn();
  const ask = (answer: Promise<typeof listing>) =>
    freshSubscriptionAvailability(
      () => answer,
      () => listing,
      save,
    );
  expect(await ask(Promise.reject({ transporte: true }))).toBe(listing);
  await expect(ask(Promise.reject({ status: 503, transitorio: true }))).rejects.toMatchObject({ status: 503 });
  expect(await ask(Promise.resolve({ accounts: [] }))).toEqual({ accounts: [] });
  expect(save.mock.calls).toEqual([[{ accounts: [] }]]);
});
