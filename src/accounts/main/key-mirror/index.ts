// The copy of the accounts key in the macOS keychain, from which the local web server starts cloud turns. A fingerprint
// beside it vouches for it: whatever fails, that server finds the current key or none that counts.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import type { Cancel } from '../../../base/clock.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { PRIVATE, PRIVATE_FOLDER, writeFileWhole } from '../../../base/main/write.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { waits } from '../../waits.ts';
import type { KeyMirror, SubscriptionsState } from '../service/settings.ts';
import { createKeychainItem } from './keychain.ts';

export interface CloudSources {
  estado(): SubscriptionsState;
  /** The system text that a local turn would get. */
  texto(language: 'SPANISH' | 'ENGLISH'): string;
  /** The project files that every turn reads. */
  docs(): string[];
  /** What of that text holds only on the owner's Mac. */
  quita(): string[];
}

export interface CloudKeyMirror extends KeyMirror {
  /** Begins to keep the copy, once, when the engine starts on the local platform. */
  arranca(sources: CloudSources): void;
}

const KEY = /^zuv_[\w-]{20,120}$/;
const ONLY_ON_THE_MAC = /review-ask\.sh|run directly ON the owner's Mac/i;
const ZAZU_TXT =
  "WHERE YOU RUN: in this task you run inside the owner's cloud container (Linux), NOT on the owner's Mac. Work only inside the task folder (its path is the same Mac path you were given). There are no Mac tools, no administrator rights and no helper to consult other models here: if the task asks for another model's opinion, say plainly that it is not available in the cloud and do the rest.";

/**
 * The text for a cloud turn. Empty when something of it cannot be taken out: the server then sends nothing, rather than
 * a wrong word.
 */
function forTheCloud(text: string, pieces: string[]): string {
  const kept = pieces.filter(Boolean).reduce((rest, piece) => rest.replaceAll(piece, ' '), text);
  return ONLY_ON_THE_MAC.test(kept) ? '' : `${kept} ${ZAZU_TXT}`;
}

export function createKeyMirror({ services, profile }: MainContext): CloudKeyMirror {
  const { fs, clock } = services;
  const item = createKeychainItem(services);
  const root = join(profile, 'root');
  /** Set by `arranca`. */
  let folder = '';

  /** Whether the server has prepared its root: it refuses files that it finds there before. */
  const isSeeded = () => fs.existsSync(join(root, '.seeded'));

  function guarda(name: string, value: object): boolean {
    return (
      attempt(() => {
        fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER });
        writeFileWhole(fs, join(folder, name), JSON.stringify({ ...value, at: clock.now() }), PRIVATE);
        return true;
      }) === true
    );
  }

  /** Writes the fingerprint. The empty text vouches for nothing. */
  function huella(h: string): boolean {
    if (!folder) return false;
    return isSeeded() ? guarda('zazu-clave.json', { h }) : h === '';
  }

  function clave({ enabled, key }: SubscriptionsState): void {
    const mirrored = enabled && KEY.test(key) ? key : '';
    const secret = Buffer.from(mirrored).toString('base64');
    const vouch = () => void huella(sha256Hex(mirrored).slice(0, 16));
    if (mirrored && !item.holds(secret) && huella('')) item.put(secret);
    if (mirrored && item.holds(secret)) vouch();
    else {
      huella('');
      item.remove();
    }
  }

  function sistema({ texto, docs, quita }: CloudSources): void {
    const pieces = quita();
    const [es, en] = [forTheCloud(texto('SPANISH'), pieces), forTheCloud(texto('ENGLISH'), pieces)];
    guarda('zazu-sistema.json', { es, en, docs: attempt(docs)?.map(String) });
  }

  return {
    invalida() {
      if (huella('')) return;
      const status = item.remove();
      if (item.isGone()) return;
      throw new Error(`No se pudo invalidar la copia de la clave para la nube${status ? ` (${status})` : ''}`);
    },
    clave,
    arranca(sources) {
      folder = join(root, 'mac3');
      let stopLooking: Cancel | undefined;
      function begin(): boolean {
        if (!isSeeded()) return false;
        stopLooking?.();
        attempt(() => clave(sources.estado()));
        attempt(() => sistema(sources));
        return true;
      }
      if (!begin()) stopLooking = clock.every(waits.seedingLook, begin);
    },
  };
}
