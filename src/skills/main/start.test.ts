import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { setDesk, storedWorkspaces } from '../../../test/desk.ts';
import { put, treeOf } from '../../../test/files.ts';
import { startHeadless } from '../../../test/headless.ts';
import { createWorld } from '../../../test/world.ts';
import { zuvPaths } from '../../workspaces/main/index.ts';

test('a start brings the skills of the home and of a workspace together, in reach by both paths', async () => {
  const world = setDesk(createWorld(), { app: [null] });
  const app = join(world.root, 'app');
  put(world.home, { '.claude/skills/pdf/SKILL.md': 'x', '.claude/skills/pdf/node_modules/a/b.js': 'y' });
  put(app, { '.claude/skills/git/SKILL.md': 'z' });
  const { api } = await startHeadless(world);
  await api.linkProjects(storedWorkspaces(world).map(({ folder }) => folder));

  const library = join(world.home, '.claude/skills');
  await expect.poll(async () => (await api.skillsList()).map(({ dir }) => dir).sort()).toEqual(['git', 'pdf']);
  await expect.poll(() => fs.realpathSync(library)).toBe(fs.realpathSync(zuvPaths(world.root).skills));
  for (const skills of [library, zuvPaths(world.root).skills]) {
    expect(fs.readFileSync(join(skills, 'pdf/node_modules/a/b.js'), 'utf8')).toBe('y');
    expect(fs.readFileSync(join(skills, 'git/SKILL.md'), 'utf8')).toBe('z');
  }
  expect(treeOf(join(app, '.claude'))).toEqual({});
});
