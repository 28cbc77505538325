/*
 * Lets a process die at different points while it saves shares, ignores one or loads the keys, and
 * then opens the same world again. Each check accepts the old or the new state while the act is
 * unconfirmed, but only the new one after that. Most then write once more, since what a crash
 * leaves must not block later saves.
 */
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { NEW_DEK } from '../../../../test/crash/shares.ts';
import { crashMatrix } from '../../../../test/crash.ts';
import { filesIn, put } from '../../../../test/files.ts';
import { openVault } from '../../../../test/vault.ts';
import type { World } from '../../../../test/world.ts';
import { createShareService } from '../../../sharing/main/index.ts';
import { createShareKeys } from './keys.ts';

/**
 * Five minutes in milliseconds, as one test runs through a whole matrix of crashes.
 */
const LONG = 300_000;
/**
 * Repeats "old" up to 32 bytes, the length of a real data key.
 */
const OLD_DEK = Buffer.alloc(32, 'old').toString('base64');

function start(world: World) {
  const context = testContext({ world });
  const { vault, secrets, files } = openVault(context);
  const service = createShareService(context);
  return { ...files, ...createShareKeys(context.services.fs, { vault, secrets, files, service }) };
}

test.each([
  ['the first save', undefined],
  ['a save over the plain map of an older version', JSON.stringify({ old: { dek: OLD_DEK } })],
])('%s of the shares that is cut anywhere leaves the old or the new ones', { timeout: LONG }, (_, older) => {
  const old = older ? ['old'] : [];
  return crashMatrix({
    script: 'shares',
    act: 'saveShare',
    prepare: ({ root }) => older && put(root, { '.zuv/vault-shares.json': older }),
    check(world, { confirmed }) {
      const { vaultShares, saveVaultShares } = start(world);
      const shares = vaultShares();
      // Over the older map, a confirmed save must give old and new; an unconfirmed one may also
      // give old alone.
      expect(confirmed ? [[...old, 'new']] : [old, [...old, 'new']]).toContainEqual([...shares.keys()]);
      expect(JSON.stringify(filesIn(world.home))).not.toContain(NEW_DEK);
      // set changes the map and returns it, so the comparison below expects "next" as well.
      saveVaultShares(shares.set('next', {}));
      expect(start(world).vaultShares()).toEqual(shares);
      // Temporary files of the killed process must be gone after this save.
      expect(Object.keys(filesIn(world.root))).toEqual(['.zuv/vault-shares.json', '.zuv/vault-shares.json.bak']);
    },
  });
});

test('a share that is ignored while the process dies anywhere leaves a list that can be read', { timeout: LONG }, () =>
  crashMatrix({
    script: 'shares',
    act: 'ignoreShare',
    prepare: (world) => start(world).vaultIgnore('old'),
    check(world, { confirmed }) {
      const { vaultIgnored, vaultIgnore } = start(world);
      expect(confirmed ? [['old', 'new']] : [['old'], ['old', 'new']]).toContainEqual(vaultIgnored());
      vaultIgnore('next');
      expect(start(world).vaultIgnored()).toContain('next');
    },
  }),
);

test.each([
  ['made', () => {}],
  [
    'completed',
    (world: World) => {
      // Drops the signing pair, as in a key file that has to be completed. The id "old" does not
      // fit the pattern below, so the check fails if it survives.
      const { sigEcPriv: _priv, sigEcPub: _pub, ...old } = start(world).vaultKeys();
      put(world.root, { '.zuv/vault-keys.json': JSON.stringify({ ...old, keyId: 'old' }) });
    },
  ],
])('keys whose process dies anywhere while they are %s are whole at the next start', { timeout: LONG }, (_, prepare) =>
  crashMatrix({
    script: 'shares',
    act: 'loadKeys',
    prepare,
    check(world) {
      const keys = start(world).vaultKeys();
      expect(keys.keyId).toMatch(/^[\da-f]{32}$/);
      // A second start must read the same keys. New ones each time could not open what was wrapped
      // for the earlier ones.
      expect(start(world).vaultKeys()).toEqual(keys);
    },
  }),
);
