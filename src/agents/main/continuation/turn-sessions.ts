// The CLI session of every running turn, on disk from the moment it is known: a restart gives no warning.
import { join } from 'node:path';
import { DAY } from '../../../base/durations.ts';
import { isRecord, recordOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { writeCacheText } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { RequestFingerprint } from './fingerprints.ts';
import { isSessionId } from './transcripts.ts';

const FILE_CAP = 16 * MiB;

const CODEX_FIELDS = ['cuenta', 'fp', 'ph', 'pl'] as const;

interface CodexTurnFields extends Partial<RequestFingerprint> {
  /** The account that the process started with; 0 without a leased credential. */
  cuenta?: number;
  /** The turn's restart fingerprint. */
  fp?: string;
}

export interface TurnSessionRecord extends CodexTurnFields {
  /** Claude's session, or Codex's thread. */
  sid: string;
  at: number;
}

export interface TurnSessions {
  sesionTurno(key: string): TurnSessionRecord | undefined;
  apuntaSesionTurno(key: string | undefined, sid: unknown, extra?: CodexTurnFields): void;
  olvidaSesionTurno(key: string): void;
}

/** A record with its piece of the file. Every run writes the file, and encoding a day's records anew would show. */
interface Encoded {
  record: TurnSessionRecord;
  text: string;
}

const encode = (key: string, record: TurnSessionRecord): Encoded => ({
  record,
  text: `${JSON.stringify(key)}:${JSON.stringify(record)}`,
});

function isTurnSession(value: unknown): value is TurnSessionRecord {
  return isRecord(value) && typeof value.sid === 'string' && typeof value.at === 'number';
}

export function createTurnSessions({ services: { fs, clock }, profile }: MainContext): TurnSessions {
  const file = join(profile, 'sesiones-turno.json');
  let _sesionesTurno: Map<string, Encoded> | undefined;

  function sesionesTurno(): Map<string, Encoded> {
    if (_sesionesTurno) return _sesionesTurno;
    _sesionesTurno = new Map();
    for (const [key, value] of Object.entries(recordOf(readJsonBounded(fs, file, FILE_CAP)))) {
      if (isTurnSession(value)) _sesionesTurno.set(key, encode(key, value));
    }
    return _sesionesTurno;
  }

  const sesionTurno = (key: string) => sesionesTurno().get(key)?.record;

  function write(): void {
    writeCacheText(fs, file, `{${Array.from(sesionesTurno().values(), ({ text }) => text).join(',')}}`);
  }

  return {
    sesionTurno,

    apuntaSesionTurno(key, sid, extra) {
      if (!key || !isSessionId(sid)) return;
      const known = sesionTurno(key);
      if (known?.sid === sid && (!extra || CODEX_FIELDS.every((field) => known[field] === extra[field]))) return;
      const records = sesionesTurno();
      const now = clock.now();
      records.forEach(({ record }, other) => {
        if (now - record.at >= DAY) records.delete(other);
      });
      records.set(key, encode(key, { sid, at: now, ...extra }));
      write();
    },

    olvidaSesionTurno(key) {
      if (sesionesTurno().delete(key)) write();
    },
  };
}
