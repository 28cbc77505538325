// Who has signed in, in the profile, so that a restart of the server asks nobody again.
import { randomBytes, timingSafeEqual } from 'node:crypto';
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { isRecord, textOf } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { readFileBufStrict } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { GatewayOptions } from '../ports.ts';
import { ensurePrivateFolder } from '../private-folder.ts';
import { waits } from '../waits.ts';

interface SessionRow {
  uid: string;
  /** The digest of `csrfValue`. */
  csrf: string;
  csrfValue: string;
  created: number;
  expires: number;
}

/** Makes a text of 32 bytes that nobody can guess. */
export const randomToken = () => randomBytes(32).toString('base64url');

export const TOKEN = /^[\w-]{43}$/;

const isRow = (row: unknown): row is SessionRow =>
  isRecord(row) &&
  [row.uid, row.csrfValue].every((text) => typeof text === 'string') &&
  /^[\da-f]{64}$/.test(textOf(row.csrf)) &&
  typeof row.expires === 'number';

type Options = Pick<GatewayOptions, 'ownerUid' | 'logError'> & { services: Pick<Services, 'fs' | 'clock'> };

export function createSessions({ services: { fs, clock }, ownerUid, logError }: Options, folder: string) {
  if (!/^\d+$/.test(ownerUid)) throw new Error('configured owner required');
  ensurePrivateFolder(fs, folder);
  const file = join(folder, 'sessions.json');
  let rows = read();

  /**
   * Reads the sessions, by the digests of their tokens. The file holds nothing but sign-ins, so one that cannot be read
   * only has everybody sign in again.
   */
  function read(): Record<string, SessionRow> {
    const stored = attempt<unknown>(() => JSON.parse(readFileBufStrict(fs, file, MiB)?.toString() ?? '{}'));
    if (isRecord(stored) && Object.values(stored).every(isRow)) return stored as Record<string, SessionRow>;
    const kept = `${file}.damaged-${clock.now()}`;
    attempt(() => fs.renameSync(file, kept));
    logError(`The list of sessions cannot be read and lies in ${kept} now: everybody signs in again.`);
    return {};
  }

  function save(next: Record<string, SessionRow>): void {
    writeFileWhole(fs, file, JSON.stringify(next), PRIVATE);
    rows = next;
  }

  function get(token: string | undefined): SessionRow | null {
    const key = token && TOKEN.test(token) ? sha256Hex(token) : '';
    const row = Object.hasOwn(rows, key) ? rows[key] : undefined;
    return row?.uid === ownerUid && row.expires > clock.now() ? row : null;
  }

  return {
    get,

    create() {
      const [token, csrf, created] = [randomToken(), randomToken(), clock.now()];
      const expires = created + waits.session;
      const lasting = Object.entries(rows).filter(([, row]) => row.expires > created);
      const row = { uid: ownerUid, csrf: sha256Hex(csrf), csrfValue: csrf, created, expires };
      save({ ...Object.fromEntries(lasting), [sha256Hex(token)]: row });
      return { token, csrf };
    },

    /** Whether a request of this session comes from the application's own page. */
    isOwnRequest: (row: SessionRow, csrf: unknown): boolean =>
      typeof csrf === 'string' && timingSafeEqual(Buffer.from(sha256Hex(csrf)), Buffer.from(row.csrf)),

    /** Ends a session, also when the disk is full. Then a restart has everybody sign in again. */
    revoke(token: string): void {
      const { [sha256Hex(token)]: _, ...others } = rows;
      rows = others;
      try {
        save(others);
      } catch {
        attempt(() => fs.rmSync(file, { force: true }));
      }
    },
  };
}

export type Sessions = ReturnType<typeof createSessions>;
