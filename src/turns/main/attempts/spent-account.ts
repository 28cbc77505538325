// After a failure of quota: another account repeats a turn that did nothing, and the page continues one that acted.
import { liftTimeIn } from '../../../accounts/failures/lift-time.ts';
import {
  CUENTA_NO_SIRVE_MODELO,
  isThrottling,
  quotaRotationAllowed,
  quotaVerdict,
} from '../../../accounts/failures/quota.ts';
import { houseOf } from '../../../accounts/houses.ts';
import { subscriptionAlternativeAccountId } from '../../../accounts/listing.ts';
import type { AccountListing } from '../../../accounts/records.ts';
import { pause } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';
import { type TurnFailure, turnFailure } from '../turn.ts';
import { accountWithQuota, readListing, readShortListing } from './listings.ts';
import type { Decision, FailedAttempt, Series } from './series.ts';
import { unlessStopped } from './stop.ts';

const TRYING_ANOTHER = 'Trying another subscription account…';

/**
 * Marks the account if it is spent, and answers whether it did. Throttling and a model at capacity hit every account
 * alike, so they mark none.
 */
function markIfSpent({ ports, provider, model }: Series, { failure, account, deLease }: FailedAttempt): boolean {
  return !deLease && quotaVerdict(failure, { claro: true }) && ports.quota.anotaSaturada(provider, account, model);
}

/** Notes what the failure tells of the account, for the sentence in case that none is left. */
function noteReason(series: Series, { failure, account, deLease }: FailedAttempt): void {
  const { context, ports, provider, model } = series;
  const said = `${failure.message} ${failure.providerDiagnostic ?? ''}`;
  if (provider === 'codex' && CUENTA_NO_SIRVE_MODELO.test(said)) {
    if (!deLease) ports.quota.anotaModeloCuenta(provider, model, account, false);
  } else if (isThrottling(failure) && !failure.lasting) {
    series.busy = failure.message;
  } else if (!failure.lasting) {
    const evidence = failure.providerDiagnostic ?? failure.message;
    series.liftTimes.push(liftTimeIn(evidence, context.services.clock.now()));
  }
}

/**
 * The sentence for a turn that no account serves. One that is only busy counts first: it is free again sooner than a
 * spent one.
 */
export function whyNoneServes({ ports, provider, busy, liftTimes }: Series, last: TurnFailure): string {
  if (busy || liftTimes.length === 0) return busy || last.message;
  const known = liftTimes.filter(Boolean);
  return ports.wording.allSpentMsg(houseOf(provider), known.length > 0 ? Math.min(...known) : 0);
}

async function anotherCanContinue(series: Series): Promise<boolean> {
  const { ports, provider, model } = series;
  const { listing } = await readShortListing(series);
  return subscriptionAlternativeAccountId(listing, provider, ports.quota.saturadasDe(provider, model)) > 0;
}

async function listingForRotation(series: Series): Promise<AccountListing | null> {
  const { listing, fresh, refused } = await readListing(series);
  if (fresh || refused) return listing;
  await unlessStopped(series, () => pause(series.context.services.clock, waits.listingRetry));
  return (await readListing(series)).listing;
}

async function nextAccount(series: Series, listing: AccountListing): Promise<number> {
  const { ports, provider, model, attempted, requested, setAsideEarlier } = series;
  const skipping = (tried: Iterable<string>) =>
    accountWithQuota(series, listing, ports.quota.fueraDelTurno(provider, model, listing, tried));
  const reallyTried = [...attempted].filter((id) => requested.has(id) || !setAsideEarlier.has(id));
  const lacking = ports.quota.cuentasDeModelo(provider, model, listing, false);
  return (
    (await skipping(attempted)) ||
    (await skipping(reallyTried)) ||
    // The marks of spent accounts are only what this computer saw, and may be stale.
    accountWithQuota(series, listing, [...attempted, ...lacking])
  );
}

function noAccountLeft(series: Series, listing: AccountListing, last: TurnFailure): TurnFailure {
  const { ports, provider, model } = series;
  const { message, hadAction, actions } = last;
  const serving = ports.quota.cuentasDeModelo(provider, model, listing, true).join(', ');
  const onlyThose = serving && `${model} sólo lo sirve la cuenta ${serving}, que ahora no se pudo usar: `;
  const text = ports.quota.razonAgotado(provider, model, listing)
    ? `Ninguna de tus cuentas conectadas tiene ${model} (${message})`
    : onlyThose + whyNoneServes(series, last);
  const lasting = last.lasting && !series.busy && series.liftTimes.length === 0;
  return turnFailure(text, { safeToReplay: true, hadAction, actions, ...(lasting && { lasting }) });
}

async function rotate(series: Series, failed: FailedAttempt): Promise<Decision> {
  if (failed.account) series.attempted.add(String(failed.account));
  noteReason(series, failed);
  markIfSpent(series, failed);

  const listing = await listingForRotation(series);
  if (!listing) return { fail: failed.failure };
  const next = await nextAccount(series, listing);
  if (next) return { next, summary: TRYING_ANOTHER };
  series.ports.quota.forgetSaturation(series.provider, series.model);
  return { fail: noAccountLeft(series, listing, failed.failure) };
}

/** Decides about a turn whose account may be spent. Any failure that is not one of quota ends it as it is. */
export async function leaveSpentAccount(series: Series, failed: FailedAttempt): Promise<Decision> {
  const { failure } = failed;
  if (quotaRotationAllowed(failure)) return rotate(series, failed);
  if (markIfSpent(series, failed) && (await anotherCanContinue(series))) failure.cuentaSaturada = true;
  return { fail: failure };
}
