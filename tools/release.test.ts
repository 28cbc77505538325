import { readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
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
  expect(readdirSync(first)).toEqual(expect.arrayContaining(['main.cjs', 'page.js', 'index.html']));
  expect(builds()).toHaveLength(1);
});
