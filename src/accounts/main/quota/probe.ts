// How much of a Claude account's quota is used. Asking costs no model tokens; no other provider tells.
import { within } from '../../../base/clock.ts';
import { MINUTE } from '../../../base/durations.ts';
import { type Fields, numberOf, recordOf, recordsOf } from '../../../base/json.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { createAgingMap } from '../../aging-map.ts';
import { esCupo } from '../../failures/quota.ts';
import { subscriptionAlternativeAccountId } from '../../listing.ts';
import type { AccountListing, Provider } from '../../records.ts';
import { waits } from '../../waits.ts';
import { normalizeCredential, type ServiceClient, type ServiceSettings } from '../service/index.ts';
import { askAnthropic, USAGE_PATH, windowPercent } from '../usage/anthropic.ts';
import type { AccountId } from './account-memory.ts';

/** A reading is a whole percent used, or null when there is none. Nothing here rejects. */
export interface Probe {
  usoDeToken(token: string): Promise<number | null>;
  /** Reads the use of an account. That holds for three minutes, and its credential is neither kept nor installed. */
  sondaCuenta(provider: Provider, account: AccountId): Promise<number | null>;
  /**
   * The first usable account that is not excluded and not known to be spent, after 6 s of probing at most. When all
   * are spent, the first of them; 0 when there is none.
   */
  cuentaConCupo(provider: Provider, listing: AccountListing | null, excluded: Iterable<AccountId>): Promise<number>;
}

export interface ProbePorts {
  client: Pick<ServiceClient, 'requestCredential'>;
  settings: Pick<ServiceSettings, 'activeKey'>;
}

const SPENT = 100;
const SONDA_VIGENCIA_MS = 3 * MINUTE;
const SHORTEST_PROBE_MS = 300;
const WINDOWS = ['five_hour', 'seven_day', 'session', 'weekly'];

function readingOf(usage: Fields): number | null {
  const limits = recordsOf(Array.isArray(usage.limits) ? usage.limits : Object.values(recordOf(usage.limits)));
  if (limits.some((limit) => windowPercent(limit) === SPENT || numberOf(limit.percent) >= SPENT)) return SPENT;
  const readings = WINDOWS.flatMap((name) => windowPercent(usage[name]) ?? []);
  return readings.length > 0 ? Math.max(...readings) : null;
}

export function createProbe({ services }: MainContext, ports: ProbePorts): Probe {
  const { clock } = services;
  const _sondaVista = createAgingMap<number>(clock, () => SONDA_VIGENCIA_MS);
  /** Readings under way, by account: turns that start together all ask about the same one. */
  const underWay = new Map<number, Promise<number | null>>();

  async function usoDeToken(token: string): Promise<number | null> {
    const usage = await askAnthropic(services, { path: USAGE_PATH, token, timeoutMs: waits.usageProbe });
    return usage && readingOf(usage);
  }

  async function measure(account: number): Promise<number | null> {
    const key = ports.settings.activeKey();
    if (!key) return null;
    try {
      // With a single attempt the service never gets to choose another account.
      const { access_token, cli_env } = normalizeCredential(
        await ports.client.requestCredential('claude', key, 1, account),
      );
      return await usoDeToken(access_token || cli_env.CLAUDE_CODE_OAUTH_TOKEN || cli_env.ANTHROPIC_API_KEY || '');
    } catch (failure) {
      return esCupo(failure) ? SPENT : null;
    }
  }

  async function sondaCuenta(provider: Provider, id: AccountId): Promise<number | null> {
    const account = Number(id);
    if (provider !== 'claude' || !account) return null;
    const known = _sondaVista.get(String(account)) ?? underWay.get(account);
    if (known !== undefined) return known;

    const probe = measure(account);
    underWay.set(account, probe);
    const reading = await probe;
    underWay.delete(account);
    if (reading !== null) _sondaVista.set(String(account), reading);
    return reading;
  }

  return {
    usoDeToken,
    sondaCuenta,

    async cuentaConCupo(provider, listing, excluded) {
      const skipped = [...excluded];
      const next = () => subscriptionAlternativeAccountId(listing, provider, skipped);
      const first = next();
      const deadline = clock.monotonic() + waits.accountChoice;
      for (let id = first; id; id = next()) {
        const left = deadline - clock.monotonic();
        const reading = left > SHORTEST_PROBE_MS ? await within(clock, left, sondaCuenta(provider, id), null) : null;
        // Not knowing is not being spent: if it is, the service says so at the lease.
        if (reading !== SPENT) return id;
        skipped.push(id);
      }
      return first;
    },
  };
}
