import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { filesIn, put } from '../../../test/files.ts';
import { listingOf, openVault, vaultFileOf } from '../../../test/vault.ts';
import { createWorld, type World } from '../../../test/world.ts';
import { vaultSnapshot } from '../views.ts';

const OK = { ok: true };

function start(world: World, disk = fs) {
  const started = openVault(testContext({ world, services: { fs: disk } }));
  started.secrets.migrateCryptoStores();
  return started;
}

/** Another computer, to which a sync client brings the same data root. */
const besides = ({ root }: World): World => ({ ...createWorld(), root });

const seedOf = ({ profile }: World) => join(profile, '.zuv-keyseed');
const placeIn = ({ profile }: World, name = '') => join(profile, `.zuv-keyseed-anterior${name}`);

/** Removes the seeds that were brought, and tells their names. */
function takeAway({ profile }: World): string[] {
  const names = fs.readdirSync(profile).filter((name) => name.startsWith('.zuv-keyseed-anterior'));
  for (const name of names) fs.rmSync(join(profile, name));
  return names;
}

/** A vault with one credential, and a computer that has never seen its key. */
async function newComputer() {
  const old = createWorld();
  await start(old).set('mail', 'hunter2');
  const world = besides(old);
  fs.mkdirSync(world.profile, { recursive: true });
  return { old, world, bytes: () => fs.readFileSync(vaultFileOf(old)) };
}

test('on a new computer everything but the vault works, and the vault says which file opens it', async () => {
  const { old, world } = await newComputer();
  put(dirname(vaultFileOf(old)), { 'vault-shares.json': 'ZUVENC1 and more', 'vault-keys.json': '{}' });
  const before = filesIn(old.root);
  const { secrets, set, invoke, vault } = start(world);
  secrets.writeEncStore(secrets.files().sessionFile, 'token');
  expect(start(world).secrets.readEncStore(secrets.files().sessionFile)).toBe('token');

  const sentence = expect.stringMatching(
    /copia de allí ~\/\.config\/ZUV\/\.zuv-keyseed\s+y guárdalo aquí como ~\/\.config\/ZUV\/\.zuv-keyseed-anterior$/,
  );
  expect(await set('new', 'x')).toEqual({ ok: false, error: sentence });
  expect(await invoke('vault:surface')).toEqual({ ok: false, error: 'vault_unavailable', locked: sentence });
  for (const text of [listingOf(vault), listingOf(vault, vaultSnapshot)]) {
    expect(text).toMatch(/^The encrypted vault is UNAVAILABLE .* do not modify it\. Another installation saved it/);
    expect(text).toContain(`.zuv-keyseed file to ${placeIn(world)} (`);
  }
  expect(filesIn(old.root)).toEqual(before);
});

test('once its seed is brought, all that it opens is encrypted anew under the own key', async () => {
  const { old, world } = await newComputer();
  const shares = join(dirname(vaultFileOf(old)), 'vault-shares.json');
  start(old).secrets.writeEncStore(shares, '{"shares":[]}');
  const { vault, set } = start(world);
  expect(listingOf(vault)).toContain('UNAVAILABLE');

  fs.copyFileSync(seedOf(old), placeIn(world));
  expect(listingOf(vault)).toBe('Project "general": mail');
  expect(await set('new', 'x')).toEqual(OK);
  expect(takeAway(world)).toEqual([expect.stringContaining('.usada-')]);
  const again = start(world);
  expect(listingOf(again.vault)).toBe('Project "general": mail, new');
  expect(again.secrets.readEncStore(shares)).toBe('{"shares":[]}');
  expect(Object.keys(filesIn(old.root)).sort()).toEqual([
    '.zuv/.vault-data-initialized',
    '.zuv/vault-shares.json',
    '.zuv/vault.enc',
  ]);
});

test('a seed that does not fit is named, changes nothing, and leaves room for the right one', async () => {
  const { old, world, bytes } = await newComputer();
  const before = bytes();
  fs.writeFileSync(placeIn(world), Buffer.alloc(32));
  fs.writeFileSync(placeIn(world, '-2'), 'no seed');
  const { set, vault } = start(world);
  const refusal = JSON.stringify(await set('new', 'x'));
  expect(refusal).toContain('aquí como ~/.config/ZUV/.zuv-keyseed-anterior-3');
  expect(refusal).toContain('No la abre .zuv-keyseed-anterior, .zuv-keyseed-anterior-2.');
  expect(bytes()).toEqual(before);

  fs.copyFileSync(seedOf(old), placeIn(world, '-3'));
  expect(listingOf(vault, vaultSnapshot)).toContain('hunter2');
  expect(fs.existsSync(placeIn(world))).toBe(true);
});

test('two computers that hold each other’s seed share the vault, and none takes it back for itself', async () => {
  const { old, world, bytes } = await newComputer();
  fs.copyFileSync(seedOf(old), placeIn(world));
  expect(listingOf(start(world).vault)).toContain('mail');
  expect(listingOf(start(old).vault)).toContain(placeIn(old));

  fs.copyFileSync(seedOf(world), placeIn(old));
  expect(listingOf(start(old).vault)).toContain('mail');
  const settled = bytes();
  for (const computer of [world, old, world]) expect(listingOf(start(computer).vault)).toContain('mail');
  expect(bytes()).toEqual(settled);
  for (const [index, computer] of [world, old, world, old].entries()) {
    expect(await start(computer).set(`n${index}`, 'x')).toEqual(OK);
  }
  for (const computer of [old, world]) {
    expect(listingOf(start(computer).vault)).toBe('Project "general": mail, n0, n1, n2, n3');
  }
});

test.each([
  ['one operation fails', false],
  ['the process dies', true],
])(
  'wherever %s while the vault is encrypted anew, the vault is whole and the next start goes on',
  async (_, dies) => {
    const { old, world, bytes } = await newComputer();
    start(world);
    const locked = bytes();
    for (let at = 0; ; at++) {
      fs.writeFileSync(vaultFileOf(old), locked);
      fs.copyFileSync(seedOf(old), placeIn(world));
      let seen = 0;
      const broken = watchedFs(({ tear }: FileOperation) => {
        const now = seen++;
        if (now < at || (now > at && !dies)) return;
        if (now === at) tear?.();
        throw systemError('EIO');
      });
      listingOf(openVault(testContext({ world, services: { fs: broken } })).vault);
      const { vault, set } = start(world);
      expect(listingOf(vault, vaultSnapshot)).toBe('Project "general":\n  - mail: hunter2');
      takeAway(world);
      expect(await set('new', 'x')).toEqual(OK);
      if (seen <= at) return expect(at).toBeGreaterThan(20);
    }
  },
  60_000,
);

test('what the other computer saves at that very moment is not written over', async () => {
  const { old, world } = await newComputer();
  start(world);
  fs.copyFileSync(seedOf(old), placeIn(world));
  const theirs = start(old);
  const disk = watchedFs(({ name, path }) => {
    if (name === 'writeFile' && path.includes('.nueva')) void theirs.set('late', 'x');
  });
  start(world, disk).vault.loadVault();
  expect(listingOf(start(world).vault)).toBe('Project "general": mail, late');
});
