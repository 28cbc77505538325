// Getting a turn its credential: one request, and what to try when that fails.
import { codeOf, messageOf } from '../../../base/answer.ts';
import type { Clock } from '../../../base/clock.ts';
import { esCupo, isServiceDown } from '../../failures/quota.ts';
import { subscriptionAlternativeAccountId } from '../../listing.ts';
import { normalizeProvider, providerForModel } from '../../providers.ts';
import type { AccountListing, ModelId, Provider } from '../../records.ts';
import { waits } from '../../waits.ts';
import { cuantasDe, type Quota } from '../quota/index.ts';
import type { Leases } from '../service/index.ts';
import { NOT_CONFIGURED } from '../service/key.ts';
import { STRANGER_LISTENS } from '../service/listener.ts';
import { isTransient, pauseUnlessStopped, retryWaits, type StopCheck } from './retries.ts';

/** Both run in the turn's scope, install the credential there and answer its account. */
export interface LeaseWalk {
  /** One fresh lease of exactly that account, or with 0 of the service's choice. The lock is held for this alone. */
  leaseForTurn(model: ModelId, account: number): Promise<number>;
  /**
   * After a failed `leaseForTurn`: the same account again while the failure is a passing one, then the others in the
   * user's order, then the service's choice. Rejects with the last failure, also at a stop.
   */
  leaseTrasFallo(
    model: ModelId,
    provider: Provider,
    /** The account that the failed request named, or 0. */
    account: number,
    failure: unknown,
    /** The turn's own set: the accounts that fail here are added. */
    tried: Set<string>,
    stopped?: StopCheck,
    /** An account that holds the turn's thread, and so is waited for even when another one is free. */
    pinned?: number,
  ): Promise<number>;
}

export interface LeaseWalkPorts {
  leases: Pick<Leases, 'withProviderLock' | 'prepareSubscriptionCredential'>;
  quota: Pick<Quota, 'anotaSaturada' | 'cuentaServidaUtil' | 'currentListing' | 'fueraDelTurno'>;
}

/** The most accounts that a turn tries, unless more are listed. */
export const SUBSCRIPTION_ROTATION_MAX = 32;

/** The service refuses the key, or the key was kept from a stranger. */
const KEY_REFUSED = ['zuv_s4_api_auth', 'zuv_s4_key', STRANGER_LISTENS];
const FAILED_LISTINGS_MAX = 2;

/** Whether the failure is the service's own, so that no other account can mend it. */
function isOfTheService(failure: unknown): boolean {
  const isKeyRefused = KEY_REFUSED.includes(codeOf(failure) ?? '');
  return !failure || isKeyRefused || isServiceDown(failure) || messageOf(failure).includes(NOT_CONFIGURED);
}

export function createLeaseWalk(clock: Clock, ports: LeaseWalkPorts): LeaseWalk {
  async function leaseForTurn(model: ModelId, account: number): Promise<number> {
    const provider = normalizeProvider(providerForModel(model));
    return ports.leases.withProviderLock(provider, async () => {
      if (!(await ports.leases.prepareSubscriptionCredential(model, account, true))) {
        // Switched off meanwhile. Going on would run the turn on the local sign-in in that account's name.
        throw Object.assign(new Error(NOT_CONFIGURED), { safeToReplay: true, hadAction: false });
      }
      const served = ports.quota.cuentaServidaUtil(provider, model);
      return account || served;
    });
  }

  async function leaseTrasFallo(
    model: ModelId,
    provider: Provider,
    first: number,
    firstFailure: unknown,
    tried: Set<string>,
    stopped: StopCheck = () => false,
    pinned = 0,
  ): Promise<number> {
    let failure = firstFailure;

    function endIfStopped(): void {
      if (stopped()) throw failure;
    }

    async function wait(ms: number): Promise<void> {
      await pauseUnlessStopped(clock, ms, stopped);
      endIfStopped();
    }

    /** Leases the account. Undefined when that failed. */
    async function request(account: number): Promise<number | undefined> {
      endIfStopped();
      try {
        return await leaseForTurn(model, account);
      } catch (thrown) {
        failure = thrown;
        return undefined;
      }
    }

    function giveUpOn(account: number): void {
      tried.add(String(account));
      if (esCupo(failure)) ports.quota.anotaSaturada(provider, account, model);
    }

    function firstFree(listing: AccountListing | null, skipped: Iterable<string>): number {
      const excluded = ports.quota.fueraDelTurno(provider, model, listing, skipped);
      return subscriptionAlternativeAccountId(listing, provider, excluded);
    }

    async function anotherComesFirst(): Promise<boolean> {
      if (!first || first === pinned) return false;
      const { listing, fresh } = await ports.quota.currentListing();
      const others = [...tried].filter((id) => id !== String(first));
      return fresh && ![0, first].includes(firstFree(listing, others));
    }

    async function retryFirst(): Promise<number | undefined> {
      for (const ms of retryWaits()) {
        if (!isTransient(failure) || isOfTheService(failure)) break;
        await wait(ms);
        if (await anotherComesFirst()) break;
        const served = await request(first);
        if (served !== undefined) return served;
      }
      return undefined;
    }

    async function walkTheOthers(): Promise<number | undefined> {
      let listing: AccountListing | null = null;
      let failedListings = 0;
      for (let pass = 0, cap = SUBSCRIPTION_ROTATION_MAX; ; pass++) {
        endIfStopped();
        if (failedListings < FAILED_LISTINGS_MAX) {
          const reading = await ports.quota.currentListing();
          listing = reading.listing ?? listing;
          failedListings = reading.fresh ? 0 : failedListings + 1;
        }
        cap = Math.max(cap, cuantasDe(listing, provider) + 1);
        if (pass >= cap) return undefined;
        const candidate = firstFree(listing, tried);
        const served = await request(candidate);
        if (served !== undefined || !candidate || isOfTheService(failure)) return served;
        giveUpOn(candidate);
      }
    }

    const again = await retryFirst();
    if (again !== undefined) return again;
    if (isOfTheService(failure)) throw failure;

    // The service's own choice gets no last try: the walk ends by asking for it.
    const wasOnlyBusy = first > 0 && isTransient(failure);
    if (first) giveUpOn(first);
    const other = await walkTheOthers();
    if (other !== undefined) return other;

    if (wasOnlyBusy) {
      await wait(waits.busyAccount);
      const last = await request(first);
      if (last !== undefined) return last;
      giveUpOn(first);
    }
    throw failure;
  }

  return { leaseForTurn, leaseTrasFallo };
}
