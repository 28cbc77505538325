// The store key of this installation, and the keys of others whose seeds were brought.
import { basename } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { decrypt, startsWithMagic } from '../../base/main/encrypted/format.ts';
import { deriveStoreKey, keySeedMarkerSeen } from '../../base/main/encrypted/store-key.ts';
import { readFileBufStrict } from '../../base/main/read.ts';
import { statusOf } from '../../base/main/status.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { LockedStore } from '../locked.ts';
import { type BroughtSeed, broughtSeeds, freePlace } from './brought-seeds.ts';
import type { SecretFiles } from './files.ts';

export const STORE_CAP = 64 * MiB;

export interface Opened {
  text: string;
  /** The seed that opened it; undefined when the own key did. */
  broughtBy: BroughtSeed | undefined;
}

export interface KeyRing {
  /** The key of this installation. Throws while the seed is lost or damaged. */
  storeKey(): Buffer;
  /** The same key, from the seed as it now lies on the disk. */
  keyOnDisk(): Buffer;
  /** Opens the bytes of an encrypted store. */
  open(bytes: Buffer): Opened;
}

export function createKeyRing({ services, profile }: MainContext, files: () => SecretFiles): KeyRing {
  const { fs } = services;
  let _storeKey: Buffer | undefined;

  /** Whether this profile ever had a seed. Neither what came with a data root tells, nor a store from before seeds. */
  function everHadSeed(): boolean {
    const { seed, cryptoMarker, ofProfile } = files();
    if (keySeedMarkerSeen(fs, seed) || statusOf(fs, cryptoMarker)) return true;
    return ofProfile.some((file) => {
      const bytes = readFileBufStrict(fs, file, STORE_CAP);
      return bytes !== null && startsWithMagic(bytes);
    });
  }

  const keyOnDisk = () => deriveStoreKey(services, files().seed, everHadSeed);

  function storeKey(): Buffer {
    _storeKey ??= keyOnDisk();
    return _storeKey;
  }

  return {
    storeKey,
    keyOnDisk,
    open(bytes) {
      const own = storeKey();
      const text = attempt(() => decrypt(own, bytes));
      if (text !== undefined) return { text, broughtBy: undefined };
      const seeds = broughtSeeds(fs, profile);
      for (const broughtBy of seeds) {
        const text = broughtBy.open(bytes);
        if (text !== undefined) return { text, broughtBy };
      }
      const tried = seeds.filter(({ used }) => !used).map(({ file }) => basename(file));
      throw new LockedStore(freePlace(profile, seeds), services.folders.home, tried);
    },
  };
}
