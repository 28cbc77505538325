import { dirname, join } from 'node:path';

export type VaultMarkerKind = 'data' | 'keys';

/** It exists once no store needs the system's keychain any more. */
export const CRYPTO_MARKER = (profile: string): string => join(profile, '.zuv-crypto-v1');

export const vaultMarkerFile = (folder: string, kind: VaultMarkerKind): string =>
  join(folder, `.vault-${kind}-initialized`);

export type SecretFiles = ReturnType<typeof secretFiles>;

export function secretFiles(profile: string, vaultFile: string | null) {
  const vaultFolder = vaultFile ? dirname(vaultFile) : profile;
  const besideVault = (...names: string[]) => names.map((name) => join(vaultFolder, name));
  const sessionFile = join(profile, 'session');
  const cryptoMarker = CRYPTO_MARKER(profile);
  const swept = vaultFile ? [vaultFile, sessionFile] : [sessionFile];
  const shares = besideVault('vault-shares.json', 'vault-shares.json.bak');
  return {
    seed: join(profile, '.zuv-keyseed'),
    cryptoMarker,
    sessionFile,
    vaultFile,
    vaultFolder,
    /** The stores that the start-up sweep converts. */
    swept,
    /** Every store under the store key. */
    encrypted: [...swept, ...shares, join(profile, 'subscriptions-api.enc'), join(profile, 'claude-oauth.enc')],
    /** Any of these shows that the installation is not new. */
    established: [
      cryptoMarker,
      ...swept,
      ...shares,
      ...besideVault('vault-keys.json', 'vault-ignored.json'),
      vaultMarkerFile(vaultFolder, 'data'),
      vaultMarkerFile(vaultFolder, 'keys'),
    ],
  };
}
