// The owner's sign-in: a file that only he can read, and that holds no password.
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';
import { isRecord } from '../../base/json.ts';
import { readJsonBounded } from '../../base/main/read.ts';
import type { Services } from '../../base/main/services.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import type { Claim } from './ports.ts';
import { waits } from './waits.ts';

const COST = { N: 2 ** 16, r: 8, p: 1, maxmem: 128 * MiB };
const KEY_LENGTH = 32;

export const OWNER_FILE = 'owner.json';

interface Owner {
  login: string;
  salt: string;
  key: string;
}

const derive = promisify<string, Buffer, number, typeof COST, Buffer>(scrypt);

const isOwner = (value: unknown): value is Owner =>
  isRecord(value) && [value.login, value.salt, value.key].every((text) => typeof text === 'string' && text !== '');

export async function saveOwner({ fs }: Pick<Services, 'fs'>, file: string, login: string, password: string) {
  const salt = randomBytes(16);
  const key = await derive(password, salt, KEY_LENGTH, COST);
  const owner: Owner = { login, salt: salt.toString('base64'), key: key.toString('base64') };
  writeFileWhole(fs, file, `${JSON.stringify(owner)}\n`, PRIVATE);
}

/**
 * Makes what checks a login and its password. It reads the file each time, so a new password holds at once. A wrong
 * login takes as long as a wrong password.
 */
export function createAuthenticator(
  { fs, clock }: Pick<Services, 'fs' | 'clock'>,
  { file, uid, logError }: { file: string; uid: string; logError(line: string): void },
) {
  function readOwner(): Owner | undefined {
    const stored = readJsonBounded(fs, file, 64 * KiB);
    if (isOwner(stored)) return stored;
    logError(`Nobody can sign in: ${file} holds no sign-in. Make one with "npm run web-owner".`);
    return undefined;
  }

  // Whoever starts the server reads its complaint there, before he stands at a closed door.
  readOwner();

  return async (login: string, password: string): Promise<Claim | null> => {
    const owner = readOwner();
    const salt = owner ? Buffer.from(owner.salt, 'base64') : randomBytes(16);
    const key = await derive(password, salt, KEY_LENGTH, COST);
    const wanted = owner ? Buffer.from(owner.key, 'base64') : randomBytes(KEY_LENGTH);
    const isRight = wanted.length === key.length && timingSafeEqual(wanted, key);
    if (!isRight || login.trim().toLowerCase() !== owner?.login.toLowerCase()) return null;
    return { uid, exp: Math.floor((clock.now() + waits.session) / 1000) };
  };
}
