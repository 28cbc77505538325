// The owner's sign-in. Wrong passwords are few, and one attempt at a time keeps the server's other work going.
import { isIP, isIPv6 } from 'node:net';
import { messageOf } from '../../../base/answer.ts';
import { MINUTE } from '../../../base/durations.ts';
import { createQueue } from '../../../base/queue.ts';
import type { GatewayOptions } from '../ports.ts';
import { refuse } from './failure.ts';
import type { Sessions } from './sessions.ts';

const LOGIN_LENGTH_MAX = 190;
const PASSWORD_LENGTH_MAX = 4096;
const FAILURES_MAX = 12;
/** How long wrong passwords count. The refusal of one more attempt says so in words. */
const FAILURES_COUNT_FOR = MINUTE;
/** How many may wait at once: strangers whose attempts take long must leave room for whoever has not been wrong. */
const AT_ONCE_MAX = { afterFailure: 4, others: 16 };
const KEYS_MAX = 4096;
const LOOPBACK = ['127.0.0.1', '::1', '::ffff:127.0.0.1'];

/** What an address tells of its owner. In IPv6 he has a whole network, and could come from another address each time. */
function placeOf(address: string): string {
  // With a dot it is an IPv4 address that is written as one of IPv6.
  if (!isIPv6(address) || address.includes('.')) return address;
  const [before = [], after = []] = address.split('::').map((part) => part.split(':').filter(Boolean));
  const zeros = Array(8 - before.length - after.length).fill('0');
  return [...before, ...zeros, ...after].slice(0, 4).join(':');
}

/** Where whoever asks comes from. The reverse proxy stands on this computer, and names him alone. */
export function clientAddress(peer: string | undefined, forwarded: unknown, trustsProxy: boolean): string {
  const isProxy = trustsProxy && LOOPBACK.includes(peer ?? '');
  return placeOf(isProxy && typeof forwarded === 'string' && isIP(forwarded.trim()) ? forwarded.trim() : (peer ?? ''));
}

export function createSignIn({ services: { clock }, ownerUid, host, logError }: GatewayOptions, sessions: Sessions) {
  /** The wrong attempts, by address and login. The end of the window is on the monotonic clock, which nobody sets. */
  const failures = new Map<string, { count: number; until: number }>();
  const busy = new Set<string>();
  const inTurn = createQueue();
  let atOnce = 0;

  function dropOld(): void {
    for (const [key, { until }] of failures) if (until <= clock.monotonic()) failures.delete(key);
    for (const key of failures.keys()) {
      if (failures.size <= KEYS_MAX) break;
      failures.delete(key);
    }
  }

  const hasFailed = (address: string) => [...failures.keys()].some((key) => key.startsWith(`${address}|`));

  function openSession() {
    try {
      return sessions.create();
    } catch (failure) {
      logError(`session not saved: ${messageOf(failure)}`);
      return refuse(500, 'El servidor no puede guardar tu sesión. Puede que su disco esté lleno.');
    }
  }

  async function admit(login: string, password: string) {
    const claim = await host.authenticate(login, password);
    if (!claim) refuse(401, 'Usuario o contraseña incorrectos');
    if (String(claim.uid) !== ownerUid) refuse(403, 'Esta instalación pertenece a otra cuenta');
    const isValid = Number.isInteger(claim.exp) && claim.exp > Math.floor(clock.now() / 1000);
    if (!isValid) refuse(401, 'Sesión caducada');
    return openSession();
  }

  return async function signIn(address: string, login: unknown, password: unknown) {
    const isRight =
      typeof login === 'string' &&
      typeof password === 'string' &&
      login.length <= LOGIN_LENGTH_MAX &&
      password.length <= PASSWORD_LENGTH_MAX;
    if (!isRight) return refuse(400, 'Credenciales inválidas');
    const key = `${address}|${login.trim().toLowerCase()}`;
    dropOld();
    const room = hasFailed(address) ? AT_ONCE_MAX.afterFailure : AT_ONCE_MAX.others;
    if ((failures.get(key)?.count ?? 0) >= FAILURES_MAX || busy.has(address) || atOnce >= room) {
      return refuse(429, 'Demasiados intentos; espera un minuto.');
    }
    atOnce++;
    busy.add(address);
    try {
      const session = await inTurn(() => admit(login, password));
      failures.delete(key);
      return session;
    } catch (failure) {
      const earlier = failures.get(key) ?? { count: 0, until: clock.monotonic() + FAILURES_COUNT_FOR };
      failures.set(key, { ...earlier, count: earlier.count + 1 });
      throw failure;
    } finally {
      atOnce--;
      busy.delete(address);
    }
  };
}
