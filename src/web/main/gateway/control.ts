// Several tabs may watch, one may act. Whatever was sent before control changed hands acts no more: it carries an
// older fence.
import type { GatewayOptions } from '../ports.ts';
import { waits } from '../waits.ts';
import { refuse } from './failure.ts';
import { randomToken, type Sessions } from './sessions.ts';

export const CLIENT = /^[A-Za-z\d-]{8,80}$/;

const RESTARTING = 'El trabajador se está reiniciando';

export interface Tab {
  token: string;
  client: string;
  /** The fence that its request carries. */
  fence: unknown;
}

export function createControl({ services: { clock }, host }: GatewayOptions, sessions: Sessions) {
  /**
   * The tab that may act. `until` is on the monotonic clock: a changed clock or a suspended server hands control to
   * nobody.
   */
  let holder: { token: string; client: string; until: number } | undefined;
  let fence = randomToken();
  let version = 0;
  let isRestarting = false;

  function renewFence(): void {
    fence = randomToken();
    version++;
  }

  /** Takes control from everybody, and nothing that was sent until now acts any more. */
  function dropAll(): void {
    holder = undefined;
    renewFence();
  }

  /** Takes control from everybody, and ends what the page was in the middle of. Answers the version of that state. */
  async function clear(): Promise<number> {
    dropAll();
    const cleared = version;
    await host.cancelGestures();
    return cleared;
  }

  const holds = (token: string, client: string) =>
    holder?.token === token && holder.client === client && holder.until > clock.monotonic();

  function requireSession(token: string): void {
    if (isRestarting) refuse(503, RESTARTING);
    if (!sessions.get(token)) refuse(401, 'Sesión caducada');
  }

  function checkFence(presented: unknown): void {
    if (presented !== fence) refuse(409, 'La acción fue cancelada por Detener todo');
  }

  return {
    state: () => ({ controller: holder?.client ?? null, controlVersion: version, fence }),
    requireSession,
    checkFence,
    dropAll,

    /** Throws unless this tab may act now. */
    lease({ token, client, fence: presented }: Tab): void {
      requireSession(token);
      if (!holds(token, client)) refuse(409, 'Esta pestaña no tiene el control');
      checkFence(presented);
    },

    extend(): void {
      if (holder) holder.until = clock.monotonic() + waits.lease;
    },

    async claim({ token, client }: Tab, { renew, activate }: { renew: boolean; activate: boolean }): Promise<void> {
      const wasHolder = holds(token, client);
      // A tab that asks anew has forgotten the press that it had under way.
      if (wasHolder && !renew) await host.cancelGestures();
      const isHolder = holds(token, client);
      if (!isHolder && (wasHolder || renew)) refuse(409, 'El control terminó');
      const isTaken = holder !== undefined && holder.until > clock.monotonic() && !isHolder;
      if (isTaken && !activate) refuse(409, 'Otra pestaña tiene el control');
      if (!isHolder) {
        const cleared = await clear();
        if (version !== cleared || holder) refuse(409, 'El control cambió durante la recuperación');
        requireSession(token);
        version++;
      }
      holder = { token, client, until: clock.monotonic() + waits.lease };
    },

    async release({ token, client }: Tab): Promise<void> {
      if (holds(token, client)) await clear();
    },

    /**
     * Gives control up for a session that has ended, whether or not its tab still had it. Whoever leaves waits for no
     * page: the next tab ends its gestures once more.
     */
    signedOut(token: string): void {
      if (holder?.token === token) clear().catch(() => {});
    },

    /** Keeps a copy of a lost input, which is still on its way, from acting. */
    fenceOff({ token, client, fence: presented }: Tab): void {
      if (holds(token, client) && presented === fence) renewFence();
    },

    restart(): void {
      isRestarting = true;
      dropAll();
    },

    async expire(): Promise<void> {
      if (!holder || holder.until > clock.monotonic()) return;
      await clear().catch(host.onEffectTimeout);
    },
  };
}

export type Control = ReturnType<typeof createControl>;
