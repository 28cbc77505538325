import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { createWorld } from '../../../../test/world.ts';
import type { FileSystem } from '../services.ts';
import { decrypt, encrypt, isEncryptedStore } from './format.ts';
import { deriveStoreKey, keySeedMarkerSeen } from './store-key.ts';

const KEY_FILES = ['seed', 'seed.initialized'];

function setUp() {
  const seed = join(createWorld().folder, 'keys', 'seed');
  fs.mkdirSync(dirname(seed));
  return {
    seed,
    derive: (disk: FileSystem = fs) =>
      deriveStoreKey({ fs: disk, platform: 'linux' }, seed, () => keySeedMarkerSeen(disk, seed)),
    names: () => fs.readdirSync(dirname(seed)).sort(),
  };
}

test('a store written long ago still opens with its seed', () => {
  const { seed, derive } = setUp();
  fs.writeFileSync(seed, Buffer.alloc(32, 7));
  fs.writeFileSync(`${seed}.initialized`, 'zuv-keyseed-1');
  const store = 'WlVWRU5DMQEBAQEBAQEBAQEBAUko13P20CsQj5+Dn4eBb7ZTLlEW6JcJqP65+g==';
  expect(decrypt(derive(), Buffer.from(store, 'base64'))).toBe('contraseña');
});

test('no two writes are alike, the empty text takes 35 bytes, and any changed byte is noticed', () => {
  const key = setUp().derive();
  const empty = encrypt(key, '');
  expect([empty.length, isEncryptedStore(empty), decrypt(key, empty)]).toEqual([35, true, '']);
  expect(isEncryptedStore(empty.subarray(0, 34))).toBe(false);
  const store = encrypt(key, 'secret');
  expect(store).not.toEqual(encrypt(key, 'secret'));
  for (let at = 0; at < store.length; at++) {
    const changed = Buffer.from(store.map((byte, index) => (index === at ? byte ^ 1 : byte)));
    if (at < 7) expect(isEncryptedStore(changed)).toBe(false);
    else expect(() => decrypt(key, changed)).toThrow();
  }
  expect(() => decrypt(setUp().derive(), store)).toThrow();
});

test.each([
  ['with hard links', fs],
  [
    'without hard links',
    watchedFs(({ name }) => {
      if (name === 'link') throw systemError('EPERM');
    }),
  ],
])('the first request makes a private seed and its marker, on a disk %s', (_, disk) => {
  const { seed, derive, names } = setUp();
  expect(derive(disk)).toEqual(derive());
  expect(names()).toEqual(KEY_FILES);
  expect(fs.statSync(seed)).toMatchObject({ size: 32, mode: 0o100600 });
  expect(fs.statSync(`${seed}.initialized`)).toMatchObject({ size: 13, mode: 0o100600 });
});

test('no key is given before its seed is on the device, the bytes first and then the name', () => {
  const { seed, derive } = setUp();
  const steps: string[] = [];
  const failing = watchedFs(({ name, path }) => {
    if (name === 'fsync' && path === dirname(seed)) throw systemError('EIO');
    if (['writeFile', 'fsync', 'link'].includes(name)) steps.push(name);
  });
  expect(() => derive(failing)).toThrow('seed could not be flushed');
  expect(steps).toEqual(['writeFile', 'fsync', 'link']);
});

test('two processes on a fresh profile get one key, wherever the second cuts in', () => {
  for (let at = 0; ; at++) {
    const { derive, names } = setUp();
    let seen = 0;
    let theirs: Buffer | undefined;
    const ours = derive(
      watchedFs(() => {
        if (seen++ === at) theirs = derive();
      }),
    );
    if (!theirs) return expect(at).toBeGreaterThan(10);
    expect([ours, derive(), names()]).toEqual([theirs, theirs, KEY_FILES]);
  }
}, 60_000);

test.each<[string, (seed: string) => void, string]>([
  ['a short seed', (seed) => fs.truncateSync(seed, 31), 'seed exists but is damaged (31 bytes) — refusing'],
  ['a long seed', (seed) => fs.appendFileSync(seed, '\n'), 'seed exists but is damaged (33 bytes) — refusing'],
  ['a lost seed', (seed) => fs.rmSync(seed), 'seed is missing from an established Telvano installation'],
  ['an empty marker', (seed) => fs.truncateSync(`${seed}.initialized`), 'The Telvano key-seed marker is damaged;'],
  [
    "a folder in the seed's place",
    (seed) => {
      fs.rmSync(seed);
      fs.mkdirSync(seed);
    },
    'seed is not a regular file',
  ],
])('%s is refused, and nothing is written', (_, damage, error) => {
  const { seed, derive } = setUp();
  derive();
  damage(seed);
  const operations = new Set<string>();
  expect(() => derive(watchedFs(({ name }) => operations.add(name)))).toThrow(error);
  expect(operations).not.toContain('writeFile');
});

test('an unreadable seed is not taken for a missing one', () => {
  const { seed, derive, names } = setUp();
  fs.writeFileSync(seed, Buffer.alloc(32));
  const failing = watchedFs(({ name, path }) => {
    if (name === 'open' && path === seed) throw systemError('EIO');
  });
  expect(() => derive(failing)).toThrow('EIO');
  expect(names()).toEqual(['seed']);
});
