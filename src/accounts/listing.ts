// Choosing from the accounts service's listing, whose order is the user's order of preference.
import { isTransportError } from './failures/quota.ts';
import { normalizeProvider } from './providers.ts';
import type { AccountListing, SubscriptionAccount } from './records.ts';

type Listing = Pick<AccountListing, 'accounts'> | null | undefined;

export const isUsableAccount = ({ id, status, paused }: SubscriptionAccount): boolean =>
  status.toLowerCase() === 'conectada' && !paused && id > 0;

/** The provider's usable accounts, the preferred one first. Throws "unsupported_provider". */
export function usableAccounts(listing: Listing, provider: string): SubscriptionAccount[] {
  const wanted = normalizeProvider(provider);
  return (listing?.accounts ?? []).filter(
    (account) => account.provider.toLowerCase() === wanted && isUsableAccount(account),
  );
}

/** The first usable account that is not excluded; 0 for none. */
export function subscriptionAlternativeAccountId(
  listing: Listing,
  provider: string,
  excluded: Iterable<number | string> = [],
): number {
  const skipped = new Set(Array.from(excluded, String));
  return usableAccounts(listing, provider).find(({ id }) => !skipped.has(String(id)))?.id ?? 0;
}

/**
 * The live listing, which is saved. A saved one stands in only when the service could not be heard: a refused key is no
 * evidence of accounts.
 */
export async function freshSubscriptionAvailability<Cached>(
  request: () => Promise<AccountListing>,
  cached: () => Cached,
  save: (listing: AccountListing) => void,
): Promise<AccountListing | Cached> {
  try {
    const listing = await request();
    save(listing);
    return listing;
  } catch (failure) {
    if (isTransportError(failure)) return cached();
    throw failure;
  }
}
