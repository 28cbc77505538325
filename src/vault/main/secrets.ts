// The files that are kept encrypted, most of them under the store key of this installation.
import { basename, dirname } from 'node:path';
import { attempt, messageOf } from '../../base/answer.ts';
import { encrypt, isEncryptedStore, startsWithMagic } from '../../base/main/encrypted/format.ts';
import { keySeedMarkerFile } from '../../base/main/encrypted/store-key.ts';
import { readFileBufBounded } from '../../base/main/read.ts';
import { statusOf } from '../../base/main/status.ts';
import { PRIVATE, writeFileWhole } from '../../base/main/write.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { type SecretFiles, secretFiles } from './files.ts';
import { createKeyRing, STORE_CAP } from './key-ring.ts';
import type { SecretsPorts } from './ports.ts';
import { takeOver } from './take-over.ts';

const ROOT_AWAY = 'La carpeta de datos no está disponible. En la bóveda no se guarda nada hasta que vuelva.';

/** Reads and writes the encrypted files. What needs the key throws while the seed is lost or damaged. */
export interface Secrets {
  files(): SecretFiles;
  storeKey(): Buffer;
  zuvEncrypt(text: string): Buffer;
  /** Opens bytes. Null for those of another format. Throws when they were changed, or no key opens them. */
  zuvDecrypt(bytes: Buffer | null | undefined): string | null;
  /**
   * Reads a store, or throws when it is missing or cannot be read. One from the keychain's days, or from another
   * installation whose seed was brought, is encrypted anew on the way.
   */
  readEncStore(file: string): string;
  /** Writes a private store, flushed, whole or not at all. The caller must know whether the old one may be replaced. */
  writeEncStore(file: string, text: string): void;
  /** Throws while the data root is away. Called before the vault, or anything beside it, is touched. */
  requireRoot(): void;
  /** Converts old stores, once the data root is known. Never throws: the next start tries again. */
  migrateCryptoStores(): void;
}

export function createSecrets(context: MainContext, ports: SecretsPorts): Secrets {
  const { services, profile, modes, logError } = context;
  const { fs } = services;
  const files = () => secretFiles(profile, ports.vaultFile());
  const keys = createKeyRing(context, files);
  const zuvEncrypt = (text: string) => encrypt(keys.storeKey(), text);

  function requireRoot(): void {
    if (!ports.rootIsThere()) throw new Error(ROOT_AWAY);
  }

  function writeEncStore(file: string, text: string): void {
    if (dirname(file) === files().vaultFolder) requireRoot();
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

  function readEncStore(file: string): string {
    const bytes = bytesOf(file);
    if (!isEncryptedStore(bytes)) {
      const text = legacyText(file, bytes);
      attempt(() => writeEncStore(file, text));
      return text;
    }
    const { text, broughtBy } = keys.open(bytes);
    if (broughtBy?.used === false)
      attempt(() => takeOver(services, { keys, writeEncStore }, files().ofRoot, broughtBy));
    return text;
  }

  function sweepStore(file: string): true {
    if (!statusOf(fs, file)) return true;
    const bytes = bytesOf(file);
    if (!startsWithMagic(bytes)) writeEncStore(file, legacyText(file, bytes));
    return true;
  }

  function sweep(): void {
    const { seed, cryptoMarker, swept } = files();
    const anyPresent = [seed, keySeedMarkerFile(seed), ...swept].some((path) => statusOf(fs, path));
    if (modes.ZUV_LOCAL && !anyPresent) fs.rmSync(cryptoMarker, { force: true });
    if (statusOf(fs, cryptoMarker)) return;
    if (!swept.map((file) => attempt(() => sweepStore(file))).every(Boolean)) return;
    // The marker tells that there is a seed: without one, the profile would never be given its first.
    keys.storeKey();
    writeFileWhole(fs, cryptoMarker, '1');
  }

  return {
    files,
    storeKey: keys.storeKey,
    zuvEncrypt,
    zuvDecrypt: (bytes) => (bytes && isEncryptedStore(bytes) ? keys.open(bytes).text : null),
    readEncStore,
    writeEncStore,
    requireRoot,
    migrateCryptoStores() {
      try {
        sweep();
      } catch (failure) {
        logError(`encrypted stores: ${messageOf(failure)}`);
      }
    },
  };
}
