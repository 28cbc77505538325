/*
 * The acts here open a vault, call `arm`, and then do one thing with shares: store a changed map,
 * ignore a share, or ask for the vault's keys. Whatever comes before `arm` is preparation and not
 * part of the step under test.
 */
import { createShareService } from '../../src/sharing/main/index.ts';
import { createShareKeys } from '../../src/vault/main/index.ts';
import type { CrashAct } from '../crash.ts';
import { openVault } from '../vault.ts';

/** The data key of the share that `saveShare` adds. */
export const NEW_DEK = Buffer.alloc(32, 'new').toString('base64');

export const saveShare: CrashAct = (context, arm) => {
  const { files } = openVault(context);
  const shares = files.vaultShares();
  arm();
  return files.saveVaultShares(shares.set('new', { dek: NEW_DEK }));
};

export const ignoreShare: CrashAct = (context, arm) => {
  const { files } = openVault(context);
  arm();
  return files.vaultIgnore('new');
};

export const loadKeys: CrashAct = (context, arm) => {
  const { vault, secrets, files } = openVault(context);
  // Built ahead of `arm`, so that only the `vaultKeys` call comes after it. An empty key id makes
  // the act answer false.
  const keys = createShareKeys(context.services.fs, { vault, secrets, files, service: createShareService(context) });
  arm();
  return keys.vaultKeys().keyId !== '';
};
