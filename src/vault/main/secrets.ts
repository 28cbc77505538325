// The store key of this installation, and the files that are kept under it.
import { basename } from 'node:path';
import { attempt, messageOf } from '../../base/answer.ts';
import { decrypt, encrypt, isEncryptedStore, startsWithMagic } from '../../base/main/encrypted/format.ts';
import { deriveStoreKey, keySeedMarkerFile, keySeedMarkerSeen } from '../../base/main/encrypted/store-key.ts';
import { readFileBufBounded, readFileBufStrict } from '../../base/main/read.ts';
import { statusOf } from '../../base/main/status.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { type SecretFiles, secretFiles } from './files.ts';
import type { SecretsPorts } from './ports.ts';

export const STORE_CAP = 64 * MiB;

/** Whatever needs the key throws while the seed is lost or damaged. */
export interface Secrets {
  files(): SecretFiles;
  storeKey(): Buffer;
  zuvEncrypt(text: string): Buffer;
  /** Null for bytes of another format. Throws when they were changed or belong to another installation. */
  zuvDecrypt(bytes: Buffer | null | undefined): string | null;
  /** Throws for a store that is missing or cannot be read. One from the keychain's days is converted on the way. */
  readEncStore(file: string): string;
  /** Private, flushed, and whole or not at all. Whether the old file may be replaced is for the caller to know. */
  writeEncStore(file: string, text: string): void;
  /** The start-up sweep, once the data root is known. Never throws: the next start tries again. */
  migrateCryptoStores(): void;
}

export function createSecrets({ services, profile, modes, logError }: MainContext, ports: SecretsPorts): Secrets {
  const { fs } = services;
  const files = () => secretFiles(profile, ports.vaultFile());
  const anyPresent = (paths: string[]) => paths.some((path) => statusOf(fs, path));
  let _storeKey: Buffer | undefined;

  function keySeedHasEstablishedState(): boolean {
    return keySeedMarkerSeen(fs, files().seed) || anyPresent(files().established);
  }

  /** The narrower test for a conversion: stores of the keychain's days are older than any seed. */
  function seedWasUsed(): boolean {
    const { seed, cryptoMarker, encrypted } = files();
    if (keySeedMarkerSeen(fs, seed) || statusOf(fs, cryptoMarker)) return true;
    return encrypted.some((file) => {
      const bytes = readFileBufStrict(fs, file, STORE_CAP);
      return bytes !== null && startsWithMagic(bytes);
    });
  }

  function holdKey(isEstablished: () => boolean): Buffer {
    _storeKey ??= deriveStoreKey(services, files().seed, isEstablished);
    return _storeKey;
  }

  const storeKey = () => holdKey(keySeedHasEstablishedState);
  const zuvEncrypt = (text: string) => encrypt(storeKey(), text);
  const zuvDecrypt: Secrets['zuvDecrypt'] = (bytes) =>
    bytes && isEncryptedStore(bytes) ? decrypt(storeKey(), bytes) : null;

  function writeEncStore(file: string, text: string): void {
    const bytes = zuvEncrypt(text);
    // It could never be read again.
    if (bytes.length > STORE_CAP)
      throw new Error(`${basename(file)} would be ${bytes.length} bytes, over the safety cap`);
    writeFileWhole(fs, file, bytes, PRIVATE);
  }

  function bytesOf(file: string): Buffer {
    const bytes = readFileBufBounded(fs, file, STORE_CAP);
    if (!bytes) throw new Error('store unreadable or too large');
    return bytes;
  }

  function legacyText(file: string, blob: Buffer): string {
    // A keychain may well answer no bytes with the empty text, and a cut store would then be converted to an empty one.
    if (blob.length === 0 || startsWithMagic(blob)) throw new Error(`${basename(file)} is cut short`);
    if (!ports.decryptLegacy)
      throw new Error(`${basename(file)} is damaged, or needs a keychain that is not available`);
    return ports.decryptLegacy(blob);
  }

  function convert(file: string, text: string): void {
    holdKey(seedWasUsed);
    writeEncStore(file, text);
  }

  function readEncStore(file: string): string {
    const bytes = bytesOf(file);
    const stored = zuvDecrypt(bytes);
    if (stored !== null) return stored;
    const text = legacyText(file, bytes);
    attempt(() => convert(file, text));
    return text;
  }

  function sweepStore(file: string): true {
    if (!statusOf(fs, file)) return true;
    const bytes = bytesOf(file);
    if (!startsWithMagic(bytes)) convert(file, legacyText(file, bytes));
    return true;
  }

  function sweep(): void {
    const { seed, cryptoMarker, swept } = files();
    if (modes.ZUV_LOCAL && !anyPresent([seed, keySeedMarkerFile(seed), ...swept]))
      fs.rmSync(cryptoMarker, { force: true });
    if (statusOf(fs, cryptoMarker)) return;
    if (!swept.map((file) => attempt(() => sweepStore(file))).every(Boolean)) return;
    // The marker makes the installation an established one, which would never be given its first seed.
    storeKey();
    writeFileWhole(fs, cryptoMarker, '1');
  }

  return {
    files,
    storeKey,
    zuvEncrypt,
    zuvDecrypt,
    readEncStore,
    writeEncStore,
    migrateCryptoStores() {
      try {
        sweep();
      } catch (failure) {
        logError(`encrypted stores: ${messageOf(failure)}`);
      }
    },
  };
}
