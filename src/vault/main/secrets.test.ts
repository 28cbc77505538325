/*
 * Runs the encrypted stores through restarts, a lost seed, the keychain's old format and a full
 * disk. A restart is a second opening over the same world, so whatever it reads must have come
 * from the files. Where a refusal is expected, the tests compare the files before and after,
 * because a refused call must leave no new seed, marker or half-converted store behind.
 */
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { systemError, watchedFs } from '../../../test/faults.ts';
import { filesIn } from '../../../test/files.ts';
import { listingOf, openVault, vaultFileOf } from '../../../test/vault.ts';
import { createWorld, type World } from '../../../test/world.ts';
import { MiB } from '../../base/sizes.ts';
import { vaultSnapshot } from '../views.ts';
import { CRYPTO_MARKER } from './index.ts';

const SEED_LOST = '.zuv-keyseed is missing from an established Telvano installation';

/**
 * Stands in for the keychain's format: "token" becomes "v10746f6b656e". The hex keeps the plain
 * text out of the file, and the prefix lets decryptLegacy refuse other content.
 */
const legacy = (text: string) => `v10${Buffer.from(text).toString('hex')}`;

/**
 * Answers an empty blob with the empty text, as a keychain may. So the refusal of an empty store
 * has to come from the code under test.
 */
function decryptLegacy(blob: Buffer): string {
  if (blob.length > 0 && !blob.toString().startsWith('v10')) throw new Error('The keychain refused.');
  return Buffer.from(blob.toString().slice(3), 'hex').toString();
}

function put(file: string, content: string | Buffer): string {
  fs.mkdirSync(dirname(file), { recursive: true });
  fs.writeFileSync(file, content);
  return file;
}

/**
 * Has no keychain, so a store that can be read through it must already be under the store key.
 */
const start = (world: World) => openVault(testContext({ world }));
const startWithKeychain = (world: World, disk = fs) =>
  openVault(testContext({ world, services: { fs: disk } }), { decryptLegacy });

test.each([
  ['desktop', {}],
  ['web', { ZUV_WEB_MODE: true }],
  ['engine', { ZUV_ENGINE_RELAY: true }],
  ['local', { ZUV_LOCAL: true, ZUV_ENGINE_RELAY: true }],
  ['self-test', { PACKAGED_MAIN_SELFTEST: true }],
])('a fresh profile in %s mode keeps its secrets over a restart, and none in the clear', async (mode, modes) => {
  const world = createWorld();
  // The self-test case skips the sweep, so its stores must work without the marker, and none may
  // appear.
  const swept = mode !== 'self-test';
  const restart = () => {
    const started = openVault(testContext({ world, modes }));
    if (swept) started.secrets.migrateCryptoStores();
    return started;
  };
  const first = restart();
  const { sessionFile } = first.secrets.files();
  expect(await first.set('mail', 'hunter2')).toEqual({ ok: true });
  first.secrets.writeEncStore(sessionFile, 'hunter3');

  const { vault, secrets } = restart();
  expect(listingOf(vault, vaultSnapshot)).toBe('Project "general":\n  - mail: hunter2');
  expect(secrets.readEncStore(sessionFile)).toBe('hunter3');
  // With no old store to convert, the first sweep goes straight on to make the seed and write the
  // marker.
  expect(fs.existsSync(CRYPTO_MARKER(world.profile))).toBe(swept);
  // The common stem covers both secrets, "hunter2" in the vault and "hunter3" in the session.
  expect(JSON.stringify(filesIn(world.home))).not.toContain('hunter');
  for (const file of [first.file, sessionFile]) expect(fs.statSync(file).mode & 0o777).toBe(0o600);
});

test('without its seed nothing is read or written, until the seed is back', async () => {
  const world = createWorld();
  await start(world).set('mail', 'hunter2');
  // Opened while the seed is still there and used to the end, so that both the refusal and the
  // recovery are seen without a restart.
  const { secrets, set, invoke, vault } = start(world);
  const { seed, sessionFile } = secrets.files();
  const original = fs.readFileSync(seed);
  fs.rmSync(seed);
  const before = filesIn(world.home);
  // Reports its failure to the log only. The comparison of files below shows that it made neither
  // a seed nor a marker.
  secrets.migrateCryptoStores();
  expect(await set('other', 'x')).toEqual({ ok: false, error: expect.stringContaining(SEED_LOST) });
  expect(await invoke('vault:surface')).toEqual({ ok: false, error: 'vault_unavailable' });
  expect(() => secrets.writeEncStore(sessionFile, '{}')).toThrow(SEED_LOST);
  expect(filesIn(world.home)).toEqual(before);

  put(seed, original);
  expect(listingOf(vault, vaultSnapshot)).toContain('hunter2');
  // put creates the file with the default mode, 0644 under a umask of 022. Finding 0600 means that
  // the mode was narrowed when the seed was used again.
  expect(fs.statSync(seed).mode & 0o777).toBe(0o600);
});

test.each([
  ['.zuv-crypto-v1', '1'],
  ['.zuv-keyseed.initialized', 'zuv-keyseed-1'],
  ['session', 'ZUVENC1 and more'],
  ['subscriptions-api.enc', 'ZUVENC1 and more'],
  ['vault.enc', 'ZUVENC1 and more'],
])('no first seed is made while %s in the profile shows that there was one', (name, content) => {
  const world = createWorld();
  put(join(world.profile, name), content);
  const before = filesIn(world.home);
  const { secrets } = start(world);
  secrets.migrateCryptoStores();
  expect(secrets.storeKey).toThrow(SEED_LOST);
  expect(filesIn(world.home)).toEqual(before);
});

test('on the local platform a marker that vouches for nothing does not lock the profile', async () => {
  const { secrets, set, profile } = openVault(testContext({ modes: { ZUV_LOCAL: true } }));
  // Nothing else in the profile tells of a seed, so the sweep removes this marker. If it stayed,
  // no first seed would be made and the save below would fail.
  put(CRYPTO_MARKER(profile), '1');
  secrets.migrateCryptoStores();
  expect(await set('mail', 'x')).toEqual({ ok: true });
  // The sweep writes the marker again once the seed exists, so its content looks untouched. It is
  // the successful save that shows the difference.
  expect(fs.readFileSync(CRYPTO_MARKER(profile), 'utf8')).toBe('1');
});

test("the sweep gives a profile of the keychain's days its first seed, and ends once every store is converted", () => {
  const world = createWorld();
  const marker = CRYPTO_MARKER(world.profile);
  // Lacks the "v10" prefix, so the keychain refuses it and this one store fails to convert.
  const vaultFile = put(vaultFileOf(world), 'locked');
  const session = put(join(world.profile, 'session'), legacy('{"type":"cli"}'));
  startWithKeychain(world).secrets.migrateCryptoStores();
  // The session is converted although the vault failed: the sweep tries every store before it
  // looks at the results, and only then withholds the marker.
  expect(start(world).secrets.readEncStore(session)).toBe('{"type":"cli"}');
  expect([fs.readFileSync(vaultFile, 'utf8'), fs.existsSync(marker)]).toEqual(['locked', false]);

  // Now the vault can be opened. The second sweep leaves the session alone, as it is in the new
  // format, converts the vault and writes the marker.
  put(vaultFile, legacy('{"shop":{"db":{"data":"hunter2"}}}'));
  startWithKeychain(world).secrets.migrateCryptoStores();
  expect(listingOf(start(world).vault)).toBe('Project "shop": db');
  expect(fs.existsSync(marker)).toBe(true);
});

test('a read converts a keychain store; on a full disk it still answers and leaves the store whole', () => {
  const world = createWorld();
  const session = put(join(world.profile, 'session'), legacy('token'));
  // Fails each writeFile, so the conversion cannot be stored. The read must swallow that and still
  // return the text it has.
  const full = watchedFs(({ name }) => {
    if (name === 'writeFile') throw systemError('ENOSPC');
  });
  expect(() => start(world).secrets.readEncStore(session)).toThrow('needs a keychain');
  expect(startWithKeychain(world, full).secrets.readEncStore(session)).toBe('token');
  expect(fs.readFileSync(session, 'utf8')).toBe(legacy('token'));
  expect(startWithKeychain(world).secrets.readEncStore(session)).toBe('token');
  // Without a keychain this threw at first. It succeeds now because the read before it converted
  // the file.
  expect(start(world).secrets.readEncStore(session)).toBe('token');
});

test.each([
  ['.zuv-crypto-v1', '1'],
  ['.zuv-keyseed.initialized', 'zuv-keyseed-1'],
  ['claude-oauth.enc', 'ZUVENC1 and more'],
])('a conversion makes no seed while %s shows that there was one', (name, content) => {
  const world = createWorld();
  const session = put(join(world.profile, 'session'), legacy('token'));
  put(join(world.profile, name), content);
  const before = filesIn(world.home);
  const { secrets } = startWithKeychain(world);
  secrets.migrateCryptoStores();
  // The key ring refuses to encrypt without the seed, but the keychain's text is already at hand
  // and is returned.
  expect(secrets.readEncStore(session)).toBe('token');
  expect(filesIn(world.home)).toEqual(before);
});

test('a missing or empty store never reads as the empty text, and none is written too large to be read', () => {
  const { secrets } = startWithKeychain(createWorld());
  const { sessionFile } = secrets.files();
  // The size is checked before the disk is touched, so the next read still finds no store.
  expect(() => secrets.writeEncStore(sessionFile, 'x'.repeat(64 * MiB))).toThrow('over the safety cap');
  expect(() => secrets.readEncStore(sessionFile)).toThrow('store unreadable or too large');
  // The keychain stub would answer "" here, and the conversion would then replace a cut store with
  // a valid empty one.
  expect(() => secrets.readEncStore(put(sessionFile, ''))).toThrow('session is cut short');
}, 60_000);

test('a store is on the device before it takes its name, and the name after', () => {
  const steps: string[] = [];
  const disk = watchedFs(({ name }) => ['writeFile', 'fsync', 'rename'].includes(name) && steps.push(name));
  const { secrets, file } = startWithKeychain(createWorld(), disk);
  // Makes the seed beforehand, so that its own writes are not among the recorded steps.
  secrets.storeKey();
  steps.length = 0;
  secrets.writeEncStore(file, '{}');
  // The first fsync puts the content on the device, or a power cut could leave the new name on
  // incomplete data. The second follows the rename and makes the name itself last.
  expect(steps).toEqual(['writeFile', 'fsync', 'rename', 'fsync']);
});
