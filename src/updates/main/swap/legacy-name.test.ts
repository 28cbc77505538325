/*
 * Runs the migration of a `ZUV.app` bundle against real folders, while writability, validity and
 * the version beside it are fixed answers. `openLegacy` lays out the bundles and returns the
 * function under test with the means to observe it: the folder's entries, the tool calls and the
 * relaunch mock. The cases cover both ways of handing over, the reasons to stay, and the return to
 * the old name after a failure.
 */
import * as fs from 'node:fs';
import { mkdirSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { openInstalled, putBundle } from '../../../../test/bundle.ts';
import { createLegacyName, retireLegacyBundleForHandover } from './legacy-name.ts';

/**
 * The stamp is the clock's ISO time with its colons and dots turned into dashes, because the
 * retiring refuses a stamp with such signs.
 */
const RETIRED = '.Telvano-legacy-retired-2026-01-01T00-00-00-000Z.app';

interface Beside {
  name?: string;
  /** The version of the `Telvano.app` beside it. */
  beside?: string;
  isValid?: boolean;
  isWritable?: boolean;
}

function openLegacy({ name = 'ZUV.app', beside, isValid = true, isWritable = true }: Beside) {
  const { base, cur, context, tools } = openInstalled({ name });
  const folder = dirname(cur);
  if (beside !== undefined) putBundle(join(folder, 'Telvano.app'), beside);
  const { migrateLegacyBundleName } = createLegacyName(base, {
    appBundlePath: () => cur,
    bundleWritable: () => isWritable,
    versionOf: async () => beside ?? '',
    validateBundle: async () => isValid,
  });
  return {
    migrateLegacyBundleName,
    relaunch: context.shell.lifecycle.relaunch,
    names: () => readdirSync(folder),
    tools,
    folder,
  };
}

it.each<[string, Beside, string[]]>([
  ['alone, by the name of today', {}, ['Telvano.app']],
  ['beside the same version, which it makes room for', { beside: '1.2.3' }, [RETIRED, 'Telvano.app']],
])('hands over when it stands %s', async (_, beside, left) => {
  const { migrateLegacyBundleName, relaunch, names, tools, folder } = openLegacy(beside);
  expect(await migrateLegacyBundleName()).toBe(true);
  expect(names()).toEqual(left);
  const today = join(folder, 'Telvano.app');
  // The new place has to be registered before the relaunch is arranged, so this is the first tool
  // call.
  expect(tools.calls()[0]).toBe(`lsregister -f ${today}`);
  expect(relaunch).toHaveBeenCalledWith(expect.arrayContaining([today, join(today, 'Contents/MacOS/Telvano')]));
});

// Each case fails another check before anything is renamed. An older neighbour is refused because
// the running version is greater, an empty version because nothing can be compared.
it.each<[string, Beside]>([
  ['has the name of today', { name: 'Telvano.app' }],
  ['may not change its folder', { isWritable: false }],
  ['stands beside an older version', { beside: '1.2.2' }],
  ['stands beside a broken one', { beside: '1.2.3', isValid: false }],
  ['stands beside one without a version', { beside: '' }],
])('goes on as it is when it %s', async (_, beside) => {
  const { migrateLegacyBundleName, relaunch, names } = openLegacy(beside);
  const before = names();
  expect(await migrateLegacyBundleName()).toBe(false);
  expect(names()).toEqual(before);
  expect(relaunch).not.toHaveBeenCalled();
});

// The relaunch throws after the rename, so the `finally` of `renamedFor` has to undo it, and
// `attemptAsync` turns the error into false.
it.each([{}, { beside: '1.2.3' }])('has its name again when nobody takes over (%o)', async (beside) => {
  const { migrateLegacyBundleName, relaunch, names } = openLegacy(beside);
  const before = names();
  vi.mocked(relaunch).mockImplementation(() => {
    throw new Error('no');
  });
  expect(await migrateLegacyBundleName()).toBe(false);
  expect(names()).toEqual(before);
});

it('never hides a bundle under a name that is taken or leads elsewhere', async () => {
  const { folder, names } = openLegacy({ beside: '1.2.3' });
  const [legacy, destination] = [join(folder, 'ZUV.app'), join(folder, 'Telvano.app')];
  const handOver = vi.fn(() => true);
  const retire = (stamp: string) => retireLegacyBundleForHandover(fs, { legacy, destination, handOver, stamp });
  mkdirSync(join(folder, '.Telvano-legacy-retired-1.app'));
  const before = names();
  await expect(retire('1')).rejects.toThrow('legacy retirement destination already exists');
  // The slashes and dots would lead out of the folder once joined into a path. The pattern for
  // stamps stops them before any path is built.
  await expect(retire('/../../1')).rejects.toThrow('unsafe legacy bundle handover');
  expect(names()).toEqual(before);
  expect(handOver).not.toHaveBeenCalled();
});
