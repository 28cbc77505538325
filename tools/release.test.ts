import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createWorld } from '../test/world.ts';
import { buildRelease } from './release.ts';

test('starts at the same time share one whole build, and a damaged one is made again', async () => {
  const { folder: parent } = createWorld();
  const builds = () => readdirSync(parent).filter((name) => name.startsWith('dist'));
  const [first, second] = await Promise.all([buildRelease(parent), buildRelease(parent)]);
  expect(second).toBe(first);
  expect(builds()).toHaveLength(1);

  writeFileSync(join(first, 'main.cjs'), '');
  rmSync(join(first, 'page.js'));
  expect(await buildRelease(parent)).toBe(first);
  expect(readdirSync(first)).toEqual(expect.arrayContaining(['main.cjs', 'page.js', 'index.html', 'skills']));
  expect(builds()).toHaveLength(1);
});

test('an old build goes, but never under an application that still runs from it', async () => {
  const { folder: parent } = createWorld();
  const old = ['a', 'b', 'c', 'd', 'running'].map((name) => `dist-${name}`);
  for (const [at, name] of old.entries()) {
    mkdirSync(join(parent, name));
    utimesSync(join(parent, name), 9 - at, 9 - at);
  }
  writeFileSync(join(parent, 'dist-running/main.cjs'), 'setTimeout(() => {}, 60_000)');
  utimesSync(join(parent, 'dist-running'), 1, 1);
  const application = spawn(process.execPath, [join(parent, 'dist-running/main.cjs')]);
  onTestFinished(() => void application.kill());
  await once(application, 'spawn');
  const built = basename(await buildRelease(parent));
  expect(
    readdirSync(parent)
      .filter((name) => name.startsWith('dist'))
      .sort(),
  ).toEqual([built, 'dist-a', 'dist-b', 'dist-c', 'dist-running'].sort());
});
