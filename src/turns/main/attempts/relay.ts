// Which account could take over from one that lost its session.
import { subscriptionAlternativeAccountId, usableAccounts } from '../../../accounts/listing.ts';
import { within } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';
import { readShortListing } from './listings.ts';
import { logLoss } from './loss.ts';
import type { Series } from './series.ts';
import { unlessStopped } from './stop.ts';

export interface Relay {
  /** 0 for none. */
  candidate: number;
  /** The service itself answered. Only then may the user be told that no other account exists. */
  fresh: boolean;
  /** How many accounts are connected and not spent, the failing one included. */
  usable: number;
}

const PROBES_MAX = 3;
const SHORTEST_PROBE_MS = 300;
const SPENT = 100;

/**
 * The first account that still has quota, from `first` on. One without a reading is accepted, since it may have some.
 */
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

export async function findRelay(series: Series, failing: number): Promise<Relay> {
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
