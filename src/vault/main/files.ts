import { dirname, join } from 'node:path';

export type VaultMarkerKind = 'data' | 'keys';

const SHARES = ['vault-shares.json', 'vault-shares.json.bak'] as const;

/** The file that exists once no store needs the system's keychain any more. */
export const CRYPTO_MARKER = (profile: string): string => join(profile, '.zuv-crypto-v1');

export const vaultMarkerFile = (folder: string, kind: VaultMarkerKind): string =>
  join(folder, `.vault-${kind}-initialized`);

export type SecretFiles = ReturnType<typeof secretFiles>;

export function secretFiles(profile: string, vaultFile: string | null) {
  const vaultFolder = vaultFile ? dirname(vaultFile) : profile;
  const inProfile = (...names: string[]) => names.map((name) => join(profile, name));
  const sessionFile = join(profile, 'session');
  return {
    seed: join(profile, '.zuv-keyseed'),
    cryptoMarker: CRYPTO_MARKER(profile),
    sessionFile,
    vaultFile,
    vaultFolder,
    shares: join(vaultFolder, SHARES[0]),
    ignoredShares: join(vaultFolder, 'vault-ignored.json'),
    shareKeys: join(vaultFolder, 'vault-keys.json'),
    /** The stores that the start-up sweep converts. */
    swept: vaultFile ? [vaultFile, sessionFile] : [sessionFile],
    /** The stores in the profile, where older versions kept the vault, too. */
    ofProfile: [sessionFile, ...inProfile('subscriptions-api.enc', 'claude-oauth.enc', 'vault.enc', ...SHARES)],
    /** The stores in the data root. They may have come from another installation, with that. */
    ofRoot: vaultFile ? [...SHARES.map((name) => join(vaultFolder, name)), vaultFile] : [],
  };
}
