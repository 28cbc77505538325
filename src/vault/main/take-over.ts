// Encrypting anew, under the own key, what another installation left in the data root.
import { dirname } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { decrypt, isEncryptedStore } from '../../base/main/encrypted/format.ts';
import { flushFolder } from '../../base/main/flush.ts';
import { readFileBufStrict } from '../../base/main/read.ts';
import type { Disk } from '../../base/main/services.ts';
import { type BroughtSeed, markUsed } from './brought-seeds.ts';
import { type KeyRing, STORE_CAP } from './key-ring.ts';

export interface TakeOverPorts {
  keys: KeyRing;
  writeEncStore(file: string, text: string): void;
}

/** Replaces a file. It gives up its name only to one that was read back with the key as it lies on the disk. */
function replace(disk: Disk, { keys, writeEncStore }: TakeOverPorts, file: string, old: Buffer, text: string): void {
  const { fs } = disk;
  const read = (path: string) => readFileBufStrict(fs, path, STORE_CAP);
  const draft = `${file}.nueva`;
  try {
    writeEncStore(draft, text);
    const written = read(draft);
    if (!written || decrypt(keys.keyOnDisk(), written) !== text) throw new Error(`${draft} could not be read back`);
    if (!read(file)?.equals(old)) throw new Error(`${file} was changed meanwhile`);
    fs.renameSync(draft, file);
  } finally {
    attempt(() => fs.rmSync(draft, { force: true }));
  }
  flushFolder(disk, dirname(file));
}

/**
 * Encrypts these files anew, once for each seed that is brought: two installations that hold each other's would
 * otherwise take them back and forth for ever. Throws on a failure, and the next read of the last file tries again.
 */
export function takeOver(disk: Disk, ports: TakeOverPorts, files: string[], seed: BroughtSeed): void {
  for (const file of files) {
    const bytes = readFileBufStrict(disk.fs, file, STORE_CAP);
    const text = bytes && isEncryptedStore(bytes) ? seed.open(bytes) : undefined;
    if (bytes && text !== undefined) replace(disk, ports, file, bytes, text);
  }
  markUsed(disk.fs, seed);
}
