import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, renameSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createWorld } from '../test/world.ts';

vi.setConfig({ testTimeout: 60_000 });

test('the owner gets a sign-in without a password in it, and a data folder that a new password leaves alone', () => {
  const { folder, env } = createWorld();
  const profile = join(folder, 'server');
  const run = (answers: string[], ...args: string[]) =>
    spawnSync(process.execPath, ['tools/run.mjs', 'web-owner', ...args], {
      env: { ...env, ZUV_WEB_USER_DATA: profile },
      input: answers.join('\n'),
      encoding: 'utf8',
    });
  mkdirSync(join(folder, 'disk'));
  symlinkSync(join(folder, 'disk'), join(folder, 'link'));
  const stored = () => readFileSync(join(profile, 'web/owner.json'), 'utf8');
  const root = () => readFileSync(join(profile, 'zuv-root'), 'utf8');

  for (const args of [[], ['data']]) expect(run(['ana', 'x', 'x'], ...args).stderr).toContain('npm run web-owner');
  expect(run(['ana', 'one', 'other'], join(folder, 'link/data')).stderr).toContain('differ');
  expect(run(['ana', 'x', 'x'], '/proc/telvano/data')).toMatchObject({
    status: 1,
    stderr: expect.stringContaining('/proc'),
  });
  expect(run(['ana', 'la clave', 'la clave'], join(folder, 'link/data')).status).toBe(0);
  const first = stored();
  expect([root(), first.includes('clave')]).toEqual([join(folder, 'disk/data'), false]);
  expect(statSync(join(profile, 'web/owner.json')).mode & 0o777).toBe(0o600);
  expect(run(['ana', 'otra', 'otra']).stdout).toContain('ana can sign in now');
  expect([root(), stored() === first]).toEqual([join(folder, 'disk/data'), false]);

  // As a start leaves it, and then brought to another place.
  for (const file of ['disk/data/.zuv/root-id', 'server/zuv-root-id']) {
    mkdirSync(join(folder, file, '..'), { recursive: true });
    writeFileSync(join(folder, file), 'zuv-1');
  }
  renameSync(join(folder, 'disk/data'), join(folder, 'disk/moved'));
  expect(run(['ana', 'x', 'x'], join(folder, 'disk/moved')).status).toBe(0);
  expect([root(), readFileSync(join(profile, 'zuv-root-moved'), 'utf8')]).toEqual([
    join(folder, 'disk/moved'),
    join(folder, 'disk/data'),
  ]);
});
