// The service replaces a Claude credential shortly before it runs out, and the provider then revokes the old token.
// A long turn that carried it fails like one whose session is lost, although the account is sound.
import type { Clock } from '../../../base/clock.ts';
import { MINUTE } from '../../../base/durations.ts';
import { recordOf } from '../../../base/json.ts';
import { createAgingMap } from '../../aging-map.ts';
import { isServiceDown } from '../../failures/quota.ts';
import type { Provider } from '../../records.ts';
import { conversationKey } from './agent-key.ts';
import { type CredentialCopy, type CredentialSnapshot, tokenDeCred, vidaDeCred } from './credential-views.ts';
import { isTransient, pauseUnlessStopped, retryWaits, type StopCheck } from './retries.ts';

export interface RotationVerdict {
  rotada: boolean;
  /** The first two are rotations; "sin-prueba" says that the service did not answer in time. */
  motivo:
    | 'refresco'
    | 'sin-prueba'
    | 'sin-datos'
    | 'parado'
    | 'freno'
    | 'lease'
    | 'otra-cuenta'
    | 'igual'
    | 'vida-corta';
  /** How much longer the new credential lives than the old one, or than now when that is not known. */
  nuevaVida: number | null;
  parado?: true;
}

/** Leases that very account afresh. When it sees the stop, it throws an error flagged `zuvParado`. */
export type RotationRequest = (account: number, stopped: StopCheck) => Promise<CredentialCopy | null>;

export interface RotationCheck {
  /** Whether the refused credential was merely replaced by a newer one of the same account. Never rejects. */
  reconoceRotacion(
    provider: Provider,
    snapshot: CredentialSnapshot | null,
    chat: string,
    request: RotationRequest,
    stopped: StopCheck,
  ): Promise<RotationVerdict>;
}

/** This many rotations within the window are a loop. */
const BRAKE_COUNT = 3;
const BRAKE_WINDOW_MS = 10 * MINUTE;
const LIFE_LEFT_MIN_MS = 5 * MINUTE;
/** The least life that shows a new credential where there is no old expiry to compare with. */
const UNCOMPARED_LIFE_MIN_MS = 30 * MINUTE;

function verdict(motivo: RotationVerdict['motivo'], nuevaVida: number | null = null): RotationVerdict {
  const rotada = motivo === 'refresco' || motivo === 'sin-prueba';
  return { rotada, motivo, nuevaVida, ...(motivo === 'parado' && { parado: true }) };
}

function compare(old: CredentialSnapshot, fresh: CredentialCopy | null, start: number): RotationVerdict {
  if (Number(fresh?.account_id) !== old.cuenta) return verdict('otra-cuenta');
  const token = tokenDeCred(fresh);
  const expiry = vidaDeCred(fresh);
  const extraLife = expiry ? expiry - (old.exp || start) : null;
  if (!token || token === old.token) return verdict('igual', extraLife);
  const isNewer = old.exp ? expiry > old.exp : expiry - start >= UNCOMPARED_LIFE_MIN_MS;
  return verdict(isNewer && expiry - start > LIFE_LEFT_MIN_MS ? 'refresco' : 'vida-corta', extraLife);
}

export function createRotationCheck(clock: Clock): RotationCheck {
  const _rotacionesMotor = createAgingMap<number[]>(clock, () => BRAKE_WINDOW_MS);

  const recentRotations = (key: string) =>
    (_rotacionesMotor.get(key) ?? []).filter((time) => clock.now() - time < BRAKE_WINDOW_MS);

  async function askService(snapshot: CredentialSnapshot, request: RotationRequest, stopped: StopCheck) {
    const start = clock.now();
    for (const wait of [0, ...retryWaits()]) {
      await pauseUnlessStopped(clock, wait, stopped);
      if (stopped()) return verdict('parado');
      try {
        return compare(snapshot, await request(snapshot.cuenta, stopped), start);
      } catch (failure) {
        if (recordOf(failure).zuvParado) return verdict('parado');
        if (!isTransient(failure)) return verdict('lease');
        if (isServiceDown(failure)) break;
      }
    }
    return verdict('sin-prueba');
  }

  return {
    async reconoceRotacion(provider, snapshot, chat, request, stopped) {
      if (provider !== 'claude' || !snapshot?.cuenta || !snapshot.token) return verdict('sin-datos');
      if (stopped()) return verdict('parado');
      const key = `${conversationKey(chat)}|${snapshot.cuenta}`;
      if (recentRotations(key).length >= BRAKE_COUNT) return verdict('freno');

      const found = await askService(snapshot, request, stopped);
      if (stopped()) return verdict('parado');
      if (found.rotada) _rotacionesMotor.set(key, [...recentRotations(key), clock.now()]);
      return found;
    },
  };
}
