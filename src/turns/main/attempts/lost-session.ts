// After a lost session, in this order: follow a scheduled replacement, renew the same account, hand the work to
// another one, or say what happened.
import type { SubscriptionSentenceType } from '../../../accounts/failures/session-sentences.ts';
import { subscriptionAlternativeAccountId, usableAccounts } from '../../../accounts/listing.ts';
import type { RotationRequest, RotationVerdict } from '../../../accounts/main/policy/index.ts';
import { within } from '../../../base/clock.ts';
import { MINUTE } from '../../../base/durations.ts';
import { waits } from '../../waits.ts';
import { type FailureFlags, hasActed } from '../turn.ts';
import { readShortListing } from './listings.ts';
import { failWith, goOn, type Loss, logLoss, recordLoss } from './loss.ts';
import {
  type Decision,
  didSomething,
  dropCredential,
  type FailedAttempt,
  type NextAttempt,
  type Series,
} from './series.ts';
import { endIfStopped, isStopped, unlessStopped, waitFor } from './stop.ts';

const STOPPED: RotationVerdict = { rotada: false, motivo: 'parado', nuevaVida: null, parado: true };

function leaseAgain(series: Series): RotationRequest {
  const { ports, provider, model } = series;
  return (account) =>
    ports.leases.withProviderLock(provider, async () => {
      endIfStopped(series);
      dropCredential(series);
      const credential = await ports.leases.prepareSubscriptionCredential(model, account, false);
      if (!credential) return null;
      const { account_id, cli_env, env, access_token, _zuvCaducaLocal, _zuvExpiresAt } = credential;
      return { account_id, cli_env: { ...cli_env }, env: { ...env }, access_token, _zuvCaducaLocal, _zuvExpiresAt };
    });
}

async function resumeEntryOf(series: Series, { failure }: Loss): Promise<NextAttempt['resume']> {
  const { ports, turn, model } = series;
  // The driver finds its entry by the request's id. Without one it would start the work over.
  const sid = turn.reqId && (await unlessStopped(series, () => ports.continuation.reanudaT1Posible(failure, model)));
  if (!sid) return undefined;
  const { actions = [], claudeSkills = [], claudeCodexRan = false, claudeImplicados = [] } = failure;
  return { sid, acciones: actions, skills: claudeSkills, codexRan: claudeCodexRan, implicados: claudeImplicados };
}

/**
 * Goes on when the service merely replaced a Claude credential on schedule, and the user sees nothing. Undefined when
 * the session is really lost.
 */
async function followReplacement(series: Series, loss: Loss): Promise<Decision | undefined> {
  const { ports, provider, chat } = series;
  const { failure, snapshot, rejected } = loss;
  if (!rejected || !snapshot) return undefined;

  const stopped = () => isStopped(series);
  const check = ports.policy.reconoceRotacion(provider, snapshot, chat, leaseAgain(series), stopped);
  await waitFor(series, check);
  const { rotada, motivo, nuevaVida, parado } = stopped() ? STOPPED : await check;
  logLoss(series, { rotada, motivo, nuevaVida: nuevaVida === null ? null : Math.round(nuevaVida / MINUTE) });
  if (parado) return { stopped: { actions: failure.actions, safeToReplay: false } };
  if (!rotada) return undefined;

  const again: NextAttempt = { next: snapshot.cuenta, refund: true };
  const resume = didSomething(failure) && (await resumeEntryOf(series, loss));
  if (resume) {
    logLoss(series, { reanuda: true });
    return { ...again, resume };
  }
  const type = motivo === 'sin-prueba' ? 'rotada-sin-prueba' : 'rotada';
  return goOn(series, loss, again, type, { sesionRenovable: true, rotada: true });
}

/** The account that could take over from one that lost its session. */
interface Relay {
  /** The account; 0 for none. */
  candidate: number;
  /** The service itself answered. Only then may the user be told that no other account exists. */
  fresh: boolean;
  /** How many accounts are connected and not spent, the failing one included. */
  usable: number;
}

const PROBES_MAX = 3;
const SHORTEST_PROBE_MS = 300;
const SPENT = 100;

/** The first account that still has quota, from `first` on. One without a reading is accepted: it may have some. */
async function firstWithQuota(series: Series, first: number, next: () => number): Promise<number> {
  const { context, ports, provider, model } = series;
  const { clock } = context.services;
  const deadline = clock.monotonic() + waits.relayProbes;
  let candidate = first;
  for (let probes = 0; candidate && probes < PROBES_MAX; probes++) {
    const left = deadline - clock.monotonic();
    if (left < SHORTEST_PROBE_MS) break;
    const used = await unlessStopped(series, () =>
      within(clock, left, ports.quota.sondaCuenta(provider, candidate), null),
    );
    if (used === null || used < SPENT) break;
    ports.quota.anotaSaturada(provider, candidate, model);
    logLoss(series, { otraSinCupo: candidate });
    candidate = next();
  }
  return candidate;
}

async function findRelay(series: Series, failing: number): Promise<Relay> {
  const { ports, provider, model, agentKey, lostAgain } = series;
  const { listing, fresh } = await readShortListing(series);
  const spent = () => ports.quota.saturadasDe(provider, model);
  const skipping = (others: Iterable<string>) =>
    subscriptionAlternativeAccountId(listing, provider, [failing, ...spent(), ...lostAgain, ...others]);
  const notSetAside = () => skipping(ports.policy.apartadasPorSesion(provider, agentKey));

  const first = notSetAside() || skipping([]);
  const candidate = provider === 'claude' ? await firstWithQuota(series, first, notSetAside) : first;
  logLoss(series, { consulta: true, id: failing, otra: candidate, fresca: fresh });

  const marked = spent();
  const usable = usableAccounts(listing, provider).filter(({ id }) => !marked.has(String(id))).length;
  return { candidate, fresh, usable };
}

/**
 * Stands for an account that the service keeps handing back after the agent has left it. Leaving it again has a budget
 * of its own.
 */
const HANDED_BACK = 'devuelta';

/** Whether the session may be renewed. A yes is spent from the agent's budget of renewals. */
function mayRenew(series: Series, loss: Loss, account: number | typeof HANDED_BACK, noAlternative: boolean): boolean {
  const { ports, provider, agentKey } = series;
  const { failure } = loss;
  const reason = account !== HANDED_BACK && loss.renewalReason;
  const progress = hasActed(failure);
  return ports.policy.renuevaSesion(provider, account, agentKey, noAlternative, progress, failure.actions, reason);
}

const renew = (series: Series, loss: Loss) =>
  goOn(series, loss, { next: loss.account, refund: true }, 'renovada', { sesionRenovable: true });

const relayTo = (series: Series, loss: Loss, next: number, flags?: FailureFlags) =>
  goOn(series, loss, { next }, 'relevo', { ...flags, ...(series.provider === 'claude' && { sesionOtra: true }) });

const giveUp = (series: Series, loss: Loss, type: SubscriptionSentenceType) =>
  failWith(series, loss, type, { authRequired: true });

function withoutKnownAccount(series: Series, loss: Loss, { candidate, fresh, usable }: Relay): Decision {
  if (!fresh) return giveUp(series, loss, 'sin-id');
  if (usable !== 1) return relayTo(series, loss, candidate);
  // The only account is the one that failed.
  if (!mayRenew(series, loss, candidate, true)) return giveUp(series, loss, 'final');
  return goOn(series, loss, { next: candidate }, 'renovada', { cuentaSinSesion: candidate, sesionRenovable: true });
}

function afterAsking(series: Series, loss: Loss, relay: Relay): Decision {
  const { ports, provider, agentKey } = series;
  const { account, repeated } = loss;
  const { candidate, fresh } = relay;

  const handedBack = ports.policy.apartadasPorSesion(provider, agentKey).has(String(account));
  if (handedBack) series.lostAgain.add(String(account));
  if (handedBack && candidate && mayRenew(series, loss, HANDED_BACK, false)) {
    return relayTo(series, loss, candidate, { sesionRenovable: true });
  }
  const hasToStay = !candidate || (handedBack && provider !== 'claude');
  if (hasToStay && !repeated && account && mayRenew(series, loss, account, !candidate)) return renew(series, loss);
  if (!candidate && !fresh) return giveUp(series, loss, 'sin-datos');
  if (!candidate) return giveUp(series, loss, repeated ? 'repetida' : 'final');
  if (!account) return withoutKnownAccount(series, loss, relay);

  series.attempted.add(String(account));
  ports.policy.apartaPorSesion(provider, account, agentKey);
  return relayTo(series, loss, candidate);
}

export async function recoverSession(series: Series, failed: FailedAttempt): Promise<Decision> {
  const loss = recordLoss(series, failed);
  const followed = await followReplacement(series, loss);
  if (followed) return followed;
  if (!loss.repeated && mayRenew(series, loss, loss.account, false)) return renew(series, loss);
  return afterAsking(series, loss, await findRelay(series, loss.account));
}
