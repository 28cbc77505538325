/*
 * Two acts on the vault's secrets. The first migrates the crypto stores and answers by whether the
 * marker file exists; the second stores the key before `arm`, so only saving the secret follows
 * it.
 */
import type { Answer } from '../../src/base/answer.ts';
import type { CrashAct } from '../crash.ts';
import { openVault } from '../vault.ts';

export const firstStart: CrashAct = async (context, arm) => {
  const { secrets } = openVault(context);
  arm();
  secrets.migrateCryptoStores();
  return context.services.fs.existsSync(secrets.files().cryptoMarker);
};

export const storeSecret: CrashAct = async (context, arm) => {
  const { secrets, set } = openVault(context);
  secrets.storeKey();
  arm();
  return ((await set('new', 'hunter2')) as Answer).ok;
};
