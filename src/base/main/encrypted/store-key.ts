// The one key of an installation comes from a random seed. A new seed would orphan everything encrypted so far, so
// every doubt about the old one is an error.
import { createHash, randomBytes } from 'node:crypto';
import { basename } from 'node:path';
import { attempt } from '../../answer.ts';
import { APP_NAME } from '../../product.ts';
import { MiB } from '../../sizes.ts';
import { readFileBufStrict } from '../read.ts';
import type { Disk, FileSystem } from '../services.ts';
import { PRIVATE } from '../write.ts';
import { clearDrafts, createOnce } from './create-once.ts';
import { type Marker, markerSeen } from './marker.ts';

const KEY_LABEL = 'zuv-store-1';
const SEED_BYTES = 32;
const SEED_CAP = 8 * MiB;

export const keySeedMarkerFile = (seedFile: string): string => `${seedFile}.initialized`;

const seedMarker = (seedFile: string): Marker => ({
  file: keySeedMarkerFile(seedFile),
  text: 'zuv-keyseed-1',
  damaged: `The ${APP_NAME} key-seed marker is damaged; restore it before continuing.`,
});

export function keySeedMarkerSeen(fs: FileSystem, seedFile: string): boolean {
  return markerSeen(fs, seedMarker(seedFile));
}

function keySeedMarkerSet(disk: Disk, seedFile: string): boolean {
  const marker = seedMarker(seedFile);
  return markerSeen(disk.fs, marker) || createOnce(disk, marker.file, marker.text) || markerSeen(disk.fs, marker);
}

const keyOf = (seed: Buffer) => createHash('sha256').update(KEY_LABEL).update(seed).digest();

function readSeed(fs: FileSystem, seedFile: string): Buffer | null {
  const seed = readFileBufStrict(fs, seedFile, SEED_CAP);
  if (!seed || seed.length === SEED_BYTES) return seed;
  throw new Error(
    `${basename(seedFile)} exists but is damaged (${seed.length} bytes) — refusing to generate a new key, which would orphan every encrypted store.`,
  );
}

function createSeed(disk: Disk, seedFile: string): Buffer {
  const seed = randomBytes(SEED_BYTES);
  if (createOnce(disk, seedFile, seed)) return seed;
  const theirs = readFileBufStrict(disk.fs, seedFile, SEED_CAP);
  if (theirs?.length === SEED_BYTES) return theirs;
  throw new Error(`${basename(seedFile)} was concurrently created but is damaged — refusing to continue.`);
}

function obtainSeed(disk: Disk, seedFile: string, isEstablished: () => boolean): Buffer {
  // Read twice: another process may have established the installation, seed first, since the first look.
  const seed =
    readSeed(disk.fs, seedFile) ?? (isEstablished() ? readSeed(disk.fs, seedFile) : createSeed(disk, seedFile));
  if (seed) return seed;
  throw new Error(
    `${basename(seedFile)} is missing from an established ${APP_NAME} installation — refusing to generate a replacement that would orphan encrypted data. Restore the original seed.`,
  );
}

/** The key of this installation. Its seed is made at the first start, which `isEstablished` tells from a loss. */
export function deriveStoreKey(disk: Disk, seedFile: string, isEstablished: () => boolean): Buffer {
  const seed = obtainSeed(disk, seedFile, isEstablished);
  attempt(() => disk.fs.chmodSync(seedFile, PRIVATE));
  keySeedMarkerSet(disk, seedFile);
  for (const file of [seedFile, keySeedMarkerFile(seedFile)]) clearDrafts(disk.fs, file);
  return keyOf(seed);
}

/** The key of a seed that another installation made. Undefined when the file holds none. */
export function foreignStoreKey(fs: FileSystem, seedFile: string): Buffer | undefined {
  const seed = attempt(() => readSeed(fs, seedFile));
  return seed ? keyOf(seed) : undefined;
}
