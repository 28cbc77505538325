import { cuantasDe, type ListingReading } from '../../../accounts/main/quota/index.ts';
import type { AccountListing } from '../../../accounts/records.ts';
import { waits } from '../../waits.ts';
import type { Series } from './series.ts';
import { unlessStopped } from './stop.ts';

export async function readListing(series: Series, timeoutMs?: number): Promise<ListingReading> {
  const reading = await unlessStopped(series, () => series.ports.quota.currentListing(timeoutMs));
  series.cap = Math.max(series.cap, cuantasDe(reading.listing, series.provider) + 1);
  return reading;
}

/**
 * The accounts, as far as they can be told at once, for promising the user another one: a service that turns the
 * request down is no evidence of the saved ones.
 */
export async function readShortListing(series: Series): Promise<Omit<ListingReading, 'refused'>> {
  const { listing, fresh, refused } = await readListing(series, waits.shortListing);
  return { listing: refused ? null : listing, fresh };
}

export function accountWithQuota(
  series: Series,
  listing: AccountListing | null,
  excluded: Iterable<string | number>,
): Promise<number> {
  return unlessStopped(series, () => series.ports.quota.cuentaConCupo(series.provider, listing, excluded));
}
