/*
 * Runs the installation's key set against real files and a test share service: making the keys,
 * publishing them, proving with them, and refusing to replace them. Each test opens an
 * installation in a world, changes what lies on the disk, and opens the same world again as a
 * restart would. What counts is therefore what the files hold, not what an earlier instance
 * remembers. The refusals matter most, since new keys could not open what was wrapped for the old
 * ones.
 */
import * as fs from 'node:fs';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { filesIn, put } from '../../../../test/files.ts';
import { startShareService } from '../../../../test/share-service.ts';
import { openVault } from '../../../../test/vault.ts';
import type { World } from '../../../../test/world.ts';
import type { Services } from '../../../base/main/services.ts';
import { createShareService } from '../../../sharing/main/index.ts';
import { unwrapDek, wrapDek } from './envelope.ts';
import { createShareKeys, type VaultKeySet } from './keys.ts';

/**
 * Only the beginning of the message: toThrow with a text looks for a part of it.
 */
const LOST = 'Faltan las claves originales de la boveda; no se generan otras. Restaura vault-keys.json';

/**
 * Given the world of an earlier call, this is a restart over the same files. Without one it is
 * another installation with keys of its own.
 */
function start(world?: World, services: Partial<Services> = {}) {
  const context = testContext({ world, services });
  const { secrets, vault, files } = openVault(context);
  const service = createShareService(context);
  const keys = createShareKeys(context.services.fs, { secrets, vault, files, service });
  return { world: context.world, place: secrets.files(), files, ...keys };
}

type Started = ReturnType<typeof start>;

const stored = ({ place }: Started): VaultKeySet => JSON.parse(fs.readFileSync(place.shareKeys, 'utf8'));

/**
 * Lets the keys be made before the damage is done. The cases without it have never had keys, so
 * there the refusal must come from the shares found on the disk.
 */
const made = (damage: (started: Started) => void) => (started: Started) => {
  started.vaultKeys();
  damage(started);
};

test('an installation keeps its keys, and the service takes them and what they prove', async () => {
  const service = await startShareService();
  const ana = service.join('ana@example.org');
  const { world, vaultKeys, vaultKeyPublish, place } = start(undefined, ana.services);
  const keys = vaultKeys();
  expect([start(world).vaultKeys(), fs.statSync(place.shareKeys).mode & 0o777]).toEqual([keys, 0o600]);

  expect(await vaultKeyPublish()).toMatchObject({ ok: true });
  const { keyId, encPub, sigEcPub } = keys;
  expect(await ana.call('/share/key-get')).toMatchObject({ keys: [{ keyId, enc: encPub, sigPub: sigEcPub }] });
  const apiHash = 'a'.repeat(64);
  // The hash is among the signed parts, so the proof made for it is refused when it is sent along
  // with 'b'.
  const proof = start(world).deviceProof('poll', apiHash);
  expect(await ana.call('/share/telegram-poll', { apiHash, ...proof })).toMatchObject({ ok: true });
  expect(await ana.call('/share/telegram-poll', { apiHash: 'b', ...proof })).toMatchObject({ ok: false });
  // The private keys must not leave the computer, and the Ed25519 public key is never published
  // either.
  for (const secret of [keys.encPriv, keys.sigPriv, keys.sigEcPriv, keys.sigPub]) {
    expect(JSON.stringify(service.requests)).not.toContain(secret);
  }
});

test.each<[string, (started: Started) => void, string]>([
  ['lost', made(({ place }) => fs.rmSync(place.shareKeys)), LOST],
  ['missing beside a share', ({ files }) => void files.saveVaultShares(new Map([['s1', {}]])), LOST],
  ['missing beside ignored shares', ({ files }) => void files.vaultIgnore('s1'), LOST],
  ['missing beside unreadable shares', ({ place }) => fs.writeFileSync(place.shares, '{'), 'se mantiene intacto'],
  ['cut', made(({ place }) => fs.truncateSync(place.shareKeys, 90)), 'estan dañadas'],
  [
    'changed',
    made((started) => {
      // The public key of another installation is well formed, so reading it raises no error. Only
      // deriving the public key from the private one shows that the two do not belong together.
      const { encPub } = start().vaultKeys();
      fs.writeFileSync(started.place.shareKeys, JSON.stringify({ ...stored(started), encPub }));
    }),
    'Las claves de la boveda estan dañadas; no se rotan: claves alteradas',
  ],
  ['no file', ({ place }) => fs.mkdirSync(place.shareKeys), 'No pude leer las claves de la boveda; no se rotan: '],
])('keys that are %s are never replaced by new ones', async (_, damage, error) => {
  const first = start();
  damage(first);
  // Taken after the damage: a refusal must leave the files exactly as it found them, for a
  // restored file to work again.
  const before = filesIn(first.world.root);
  const { vaultKeys, vaultKeyPublish, deviceProof } = start(first.world);
  expect(vaultKeys).toThrow(error);
  await expect(vaultKeyPublish()).rejects.toThrow(error);
  // deviceProof swallows the error that the other two pass on, and answers with empty texts.
  expect(deviceProof('ack', '1')).toEqual({ deviceId: '', deviceSig: '' });
  expect(filesIn(first.world.root)).toEqual(before);
});

test('keys of older versions get what they lack, and what was wrapped for them still opens', () => {
  const first = start();
  // Without the EC pair a new one is made. The id is computed from both public keys, so it changes
  // too, and 'old' joins 'older' in the list of former ids.
  const { sigEcPriv, sigEcPub, ...old } = first.vaultKeys();
  put(first.world.root, { '.zuv/vault-keys.json': JSON.stringify({ ...old, keyId: 'old', legacyKeyIds: ['older'] }) });
  const keys = start(first.world).vaultKeys();
  expect(keys).toMatchObject({ ...old, keyId: expect.stringMatching(/^[\da-f]{32}$/), legacyKeyIds: ['older', 'old'] });
  // The new pair is written at once, so the next start reads the same keys and does not make a
  // third set.
  expect([keys.sigEcPub === sigEcPub, stored(first), start(first.world).vaultKeys()]).toEqual([false, keys, keys]);
  const dek = Buffer.alloc(32, 1);
  // The X25519 pair has stayed the same, so a data key opens whether it was wrapped under a former
  // id or the present one.
  for (const id of ['older', 'old', keys.keyId]) expect(unwrapDek([wrapDek(dek, keys.encPub, id)], keys)).toEqual(dek);
});

test('keys that cannot be stored are not used, and the next try makes others', () => {
  let full = true;
  // Fails only the writing of the key file, and only while `full` is set, so the same installation
  // can try again later.
  const disk = watchedFs(({ name, path, tear }) => {
    if (!full || name !== 'writeFile' || !path.includes('vault-keys')) return;
    tear?.();
    throw systemError('ENOSPC');
  });
  const started = start(undefined, { fs: disk });
  expect(started.vaultKeys).toThrow('No pude guardar las claves de la boveda: ENOSPC');
  // Neither a torn file nor the marker may stay behind. The next try would take the one for
  // damaged keys and the other for lost ones, and would refuse to make any.
  expect(Object.keys(filesIn(started.world.root))).toEqual([]);
  full = false;
  expect(started.vaultKeys()).toEqual(stored(started));
});
