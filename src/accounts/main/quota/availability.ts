// The listing of accounts, and its last picture on disk for when the service does not answer.
import { join } from 'node:path';
import { DAY } from '../../../base/durations.ts';
import { numberOf, recordOf, recordsOf, textOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { writeCache } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { freshSubscriptionAvailability, isUsableAccount } from '../../listing.ts';
import type { AccountListing, Provider, SubscriptionAccount } from '../../records.ts';
import type { ServiceClient, ServiceSettings } from '../service/index.ts';

export interface ListingReading {
  /** The live listing, else the saved one, else null. */
  listing: AccountListing | null;
  /** It is the live one. Only that may be taken as proof that no other account exists. */
  fresh: boolean;
  /** The service is off or turned the request down, rather than not being heard: the saved accounts may be gone. */
  refused: boolean;
}

export interface Availability {
  /** Asks the service, within 20 s unless told otherwise, and saves what it answers. Never rejects. */
  currentListing(timeoutMs?: number): Promise<ListingReading>;
  /** Saves the listing. Never fails. */
  escribeDisponibilidad(listing: AccountListing): void;
  /** The saved listing. Null unless it holds an account and is younger than a day. */
  ultimaDisponibilidad(): AccountListing | null;
}

export interface AvailabilityPorts {
  client: Pick<ServiceClient, 'listAccounts'>;
  settings: Pick<ServiceSettings, 'activeKey'>;
}

const SNAPSHOT_MAX = 2 * MiB;

/** How many accounts the provider has in the listing, in any state. */
export function cuantasDe(listing: AccountListing | null, provider: Provider): number {
  return listing?.accounts.filter((account) => account.provider.toLowerCase() === provider).length ?? 0;
}

/** The accounts of a listing, with four fields alone: the service's rows may also hold an e-mail address. */
function accountsOf(rows: unknown): SubscriptionAccount[] {
  return recordsOf(rows)
    .map(({ id, provider, status, paused }) => ({
      id: numberOf(id),
      provider: textOf(provider).toLowerCase(),
      status: textOf(status),
      paused: !!paused,
    }))
    .filter(({ id, provider }) => provider && id > 0);
}

function countsOf(accounts: SubscriptionAccount[]) {
  const counts = new Map<string, { conectadas: number; pausadas: number }>();
  for (const account of accounts) {
    const count = counts.get(account.provider) ?? { conectadas: 0, pausadas: 0 };
    if (account.paused) count.pausadas++;
    else if (isUsableAccount(account)) count.conectadas++;
    counts.set(account.provider, count);
  }
  return Object.fromEntries(counts);
}

export function createAvailability({ services, profile }: MainContext, ports: AvailabilityPorts): Availability {
  const { fs, clock } = services;
  const file = join(profile, 'disponibilidad.json');

  function escribeDisponibilidad(listing: AccountListing): void {
    const accounts = accountsOf(listing.accounts);
    writeCache(fs, file, { at: clock.now(), proveedores: countsOf(accounts), accounts });
  }

  function ultimaDisponibilidad(): AccountListing | null {
    const snapshot = recordOf(readJsonBounded(fs, file, SNAPSHOT_MAX));
    const accounts = accountsOf(snapshot.accounts);
    return accounts.length > 0 && clock.now() - numberOf(snapshot.at) < DAY ? { accounts } : null;
  }

  async function currentListing(timeoutMs?: number): Promise<ListingReading> {
    const key = ports.settings.activeKey();
    const refusal = () => ({ listing: ultimaDisponibilidad(), fresh: false, refused: true });
    if (!key) return refusal();
    let fresh = false;
    return freshSubscriptionAvailability(
      () => ports.client.listAccounts(key, timeoutMs),
      ultimaDisponibilidad,
      (live) => {
        fresh = true;
        escribeDisponibilidad(live);
      },
    ).then((listing) => ({ listing, fresh, refused: false }), refusal);
  }

  return { currentListing, escribeDisponibilidad, ultimaDisponibilidad };
}
