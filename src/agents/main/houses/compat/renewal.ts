// The key of a run that outlives its lease.
import { attempt } from '../../../../base/answer.ts';
import type { Clock } from '../../../../base/clock.ts';
import type { KeyRenewer, RenewerOptions } from '../../claude/compat-houses.ts';
import { tokenCompat } from './endpoint.ts';

/** How long before its end a key is renewed, and the least time between two requests. */
const WINDOW = 7 * 60_000;
const GAP = 2 * 60_000;
/** The id of a certain account. Without one the service might answer with another account. */
const ACCOUNT = /^[1-9]\d{0,15}$/;

type Outcome = 'nada' | 'otra-cuenta' | 'renovada' | 'fallo';

export function renovadorCompat(clock: Clock, { inicial, pide, escribe, borra }: RenewerOptions): KeyRenewer {
  /** The credential of this run, judged on its own: another child of the turn may have renewed the turn's. */
  let current = inicial;
  let closed = false;
  let asked = Number.NEGATIVE_INFINITY;
  let inFlight: Promise<Outcome> | undefined;

  async function renew(account: string): Promise<Outcome> {
    const fresh = await pide(account);
    if (!fresh || closed) return 'nada';
    if (fresh.account_id !== account) return 'otra-cuenta';
    escribe(tokenCompat(fresh));
    current = fresh;
    return 'renovada';
  }

  return {
    tic() {
      if (closed || inFlight) return inFlight;
      const now = clock.now();
      const expiry = current._zuvCaducaLocal || current._zuvExpiresAt;
      if (!expiry || expiry - now > WINDOW || now - asked < GAP || !ACCOUNT.test(current.account_id)) return undefined;
      asked = now;
      inFlight = renew(current.account_id)
        .catch((): Outcome => 'fallo')
        .finally(() => {
          inFlight = undefined;
        });
      return inFlight;
    },
    async cierra() {
      if (closed) return;
      closed = true;
      await inFlight;
      attempt(borra);
    },
    cerrado: () => closed,
  };
}

/** Runs `fn` under a lock that is waited for `ms` at most. A lock that is granted too late is given back at once. */
export async function conCandado<T>(
  clock: Clock,
  adquiere: () => Promise<() => void>,
  fn: () => Promise<T>,
  ms: number,
): Promise<T> {
  let isLate = false;
  const granted = adquiere().then((release) => {
    if (isLate) release();
    return release;
  });
  const release = await new Promise<() => void>((resolve, reject) => {
    const cancel = clock.after(ms, () => {
      isLate = true;
      reject(new Error('candado_ocupado'));
    });
    granted.then(resolve, reject).finally(cancel);
  });
  try {
    return await fn();
  } finally {
    attempt(release);
  }
}
