// The start of an attempt: an account, and its credential in the turn's scope.
import { subscriptionAlternativeAccountId } from '../../../accounts/listing.ts';
import { fotoCredTurno } from '../../../accounts/main/policy/index.ts';
import { credencialDeProveedor } from '../../../accounts/main/turn-scope.ts';
import { waits } from '../../waits.ts';
import { turnFailure } from '../turn.ts';
import { accountWithQuota, readListing } from './listings.ts';
import type { Attempt, Series } from './series.ts';
import { isStopped, unlessStopped } from './stop.ts';

const SERVICE_IS_SLOW = 'Redezod tarda en contestar. Sigo esperando…';
const SERVICE_ANSWERED = 'Redezod ya contesta.';

const notRun = (message: string) => turnFailure(message, { safeToReplay: true, hadAction: false, actions: [] });

export function firstAccount({ ports: { quota }, provider, model, pin, attempted }: Series): number {
  if (!pin || attempted.has(String(pin)) || quota.saturadasDe(provider, model).has(String(pin))) return 0;
  return quota.modeloEnCuenta(provider, model, pin) === false ? 0 : pin;
}

/**
 * Chooses the account to ask for; 0 leaves it to the service. Runs outside the provider's lock, because probing takes
 * seconds.
 */
async function chooseAccount(series: Series): Promise<number> {
  const { ports, provider, model, attempted, used } = series;
  const knowsBetter =
    attempted.size > 0 ||
    ports.quota.saturadasDe(provider, model).size > 0 ||
    (used === 1 && ports.quota.hayCuentaSinModelo(provider, model));
  if (!knowsBetter && provider !== 'claude') return 0;

  const { listing, fresh } = await readListing(series);
  const excluded = ports.quota.fueraDelTurno(provider, model, listing, attempted);
  if (fresh) return accountWithQuota(series, listing, excluded);
  return knowsBetter ? subscriptionAlternativeAccountId(listing, provider, excluded) : 0;
}

async function leaseOrWalk(series: Series, attempt: Attempt): Promise<number> {
  const { ports, provider, model, attempted, pin } = series;
  const stopped = () => isStopped(series);
  try {
    return await ports.policy
      .leaseForTurn(model, attempt.account)
      .catch((failure) =>
        ports.policy.leaseTrasFallo(model, provider, attempt.account, failure, attempted, stopped, pin),
      );
  } catch (failure) {
    attempt.deLease = true;
    throw failure;
  }
}

/**
 * Waits for the accounts service, and tells the user so after seconds. A service that restarts, or whose accounts are
 * all busy, gets minutes.
 */
async function tellingOfTheWait<T>({ context, turn }: Series, work: () => Promise<T>): Promise<T> {
  const tell = (summary: string) => turn.onProgress({ summary, tokens: 0 });
  let isLate = false;
  const cancel = context.services.clock.after(waits.slowService, () => {
    isLate = true;
    tell(SERVICE_IS_SLOW);
  });
  try {
    const result = await work();
    if (isLate) tell(SERVICE_ANSWERED);
    return result;
  } finally {
    cancel();
  }
}

async function leaseAccount(series: Series, attempt: Attempt): Promise<void> {
  attempt.account ||= await chooseAccount(series);
  if (attempt.account) {
    series.attempted.add(String(attempt.account));
    series.requested.add(String(attempt.account));
  }
  attempt.account = await unlessStopped(series, () => leaseOrWalk(series, attempt));
}

/** Leases the credential for an attempt, which counts from then on. When it throws, `attempt` tells how far it got. */
export async function leaseCredential(series: Series, attempt: Attempt): Promise<void> {
  const { ports, provider, chat } = series;
  series.used++;
  await tellingOfTheWait(series, () => leaseAccount(series, attempt));

  const credential = credencialDeProveedor(provider);
  if (ports.policy.credRechazada(provider, credential, chat)) {
    attempt.repeated = true;
    throw notRun('credencial_repetida');
  }
  if (provider === 'claude') attempt.snapshot = fotoCredTurno(credential, attempt.account);
}
