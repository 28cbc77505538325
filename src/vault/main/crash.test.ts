import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { crashMatrix } from '../../../test/crash.ts';
import { filesIn } from '../../../test/files.ts';
import { openVault } from '../../../test/vault.ts';
import type { World } from '../../../test/world.ts';

const LONG = 300_000;

function start(world: World) {
  const started = openVault(testContext({ world }));
  started.secrets.migrateCryptoStores();
  return started;
}

const vaultSnapshot = (world: World) =>
  [...start(world).vault.loadVault().values()].flatMap((entries) => [...entries.values()].map(({ data }) => data));

async function expectNextSaveToWork(world: World): Promise<void> {
  const before = vaultSnapshot(world);
  expect(await start(world).set('next', 'after')).toEqual({ ok: true });
  expect(vaultSnapshot(world)).toEqual([...before, 'after']);
}

test('a first start that is cut anywhere leaves a profile that can store a secret', { timeout: LONG }, () =>
  crashMatrix({
    script: 'vault',
    act: 'firstStart',
    prepare() {},
    async check(world) {
      await expectNextSaveToWork(world);
      const inProfile = Object.keys(filesIn(world.profile));
      expect(inProfile.filter((path) => /draft|partial/.test(path))).toEqual([]);
    },
  }),
);

test.each([
  ['the first write', []],
  ['a later write', ['kept']],
])('%s that is cut anywhere leaves the old or the new vault', { timeout: LONG }, (_, old) =>
  crashMatrix({
    script: 'vault',
    act: 'storeSecret',
    async prepare(world) {
      const { set } = start(world);
      for (const value of old) await set('old', value);
    },
    async check(world, { confirmed }) {
      expect(JSON.stringify(filesIn(world.home))).not.toContain('hunter2');
      const saved = [...old, 'hunter2'];
      expect(confirmed ? [saved] : [old, saved]).toContainEqual(vaultSnapshot(world));
      await expectNextSaveToWork(world);
    },
  }),
);
