/*
 * Plays through the recovery after a lost vault key and after lost share keys, each on an
 * installation that holds a credential of its own and a received one. Files are taken away, the
 * refusal is checked, the remaining traces are moved aside, and the same world is opened again. A
 * new beginning is possible only when no trace of the old state is left. The shared credential
 * then returns from the service, since it was never only on this computer.
 */
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { startShareService } from '../../../../test/share-service.ts';
import { openVaultShares } from '../../../../test/vault-shares.ts';

/** Eva has a credential of her own, and one that Ana shares with her. */
async function openPair() {
  const service = await startShareService();
  const [ana, eva] = [service.join('ana@example.org'), service.join('eva@example.org')];
  const [hers, first] = [openVaultShares(ana), openVaultShares(eva)];
  // Eva's first pass publishes her keys, which Ana's share needs in order to wrap the data key for
  // her.
  await first.sync();
  await hers.set('db', 'hunter2', 'acme');
  await hers.share(eva.email, { kind: 'project', project: 'acme' });
  await first.set('own', 'x');
  await first.sync();
  return { eva, hers, first };
}

test('after the loss of the vault’s key a new one begins as the guide says, and what is shared comes back', async () => {
  const { eva, first } = await openPair();
  const { world, file } = first;
  const received = { db: 'hunter2' };
  expect(Object.values(first.values())).toEqual([{ own: 'x' }, received]);

  first.secrets.migrateCryptoStores();
  // As a version left it that kept the vault there.
  fs.copyFileSync(join(dirname(file), 'vault-shares.json'), join(world.profile, 'vault-shares.json'));
  fs.rmSync(join(world.profile, '.zuv-keyseed'));
  // Opens the world anew each time, so the refusal comes from the files and not from an instance
  // that remembers the old key.
  const isRefused = async () => expect(await openVaultShares(eva, world).set('new', 'y')).toMatchObject({ ok: false });
  await isRefused();
  for (const name of ['vault.enc', '.vault-data-initialized', 'vault-shares.json', 'vault-shares.json.bak']) {
    fs.renameSync(join(dirname(file), name), join(world.folder, name));
  }
  // The check comes before each move, so the last one runs with the old shares file alone left in
  // the profile, and even that is enough to refuse.
  for (const name of ['.zuv-keyseed.initialized', '.zuv-crypto-v1', 'vault-shares.json']) {
    await isRefused();
    fs.renameSync(join(world.profile, name), join(world.folder, `profile-${name}`));
  }
  const next = openVaultShares(eva, world);
  expect(await next.set('new', 'y')).toEqual({ ok: true });
  await next.sync();
  // Eva's own 'x' is lost with the key. The received value returns because vault-keys.json was
  // left in place and still opens what was wrapped for it.
  expect(Object.values(next.values())).toEqual([{ new: 'y' }, received]);
});

test('after the loss of the keys others are made as the guide says, and what is shared comes back', async () => {
  const { eva, hers, first } = await openPair();
  const before = first.values();

  const folder = dirname(first.file);
  fs.rmSync(join(folder, 'vault-keys.json'));
  const problem = expect.stringContaining('Restaura vault-keys.json');
  // The marker and the list of shares both show that there were keys, so none are made in their
  // place.
  expect(await openVaultShares(eva, first.world).sync()).toMatchObject({ problem });
  for (const name of ['.vault-keys-initialized', 'vault-shares.json', 'vault-shares.json.bak']) {
    fs.renameSync(join(folder, name), join(first.world.folder, name));
  }
  const next = openVaultShares(eva, first.world);
  // This pass publishes the new keys. Only then can Ana's next one wrap the data key for them.
  await next.sync();
  await hers.set('db', 'hunter3', 'acme');
  for (const side of [hers, next]) await side.sync();
  // The mirror's name carries a part of the share's id, so it is looked up by the entry in it.
  const [mirror = ''] = Object.keys(before).filter((project) => 'db' in (before[project] ?? {}));
  expect(next.values()).toEqual({ ...before, [mirror]: { db: 'hunter3' } });
});
