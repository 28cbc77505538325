export interface SecretsPorts {
  /** The path of `vault.enc`; null until the data root is known. */
  vaultFile(): string | null;
  /** False while the data root is away, as with a pulled drive. */
  rootIsThere(): boolean;
  /** The text of a store that an old version encrypted through the system's keychain. Absent without a keychain. */
  decryptLegacy?(blob: Buffer): string;
}

export interface VaultPorts {
  /** Whether any vault share is recorded. Throws when that cannot be told. */
  hasShares(): boolean;
}
