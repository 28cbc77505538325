/*
 * Starts the application headless in a test world and checks on disk where the skills end up.
 * Skill folders are written before the start, and the results are polled, because the work may end
 * after the start has returned. The home's `.claude/skills` is expected to become a link to the
 * skills folder of the data root, so a file read through one path is the same file through the
 * other.
 */
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { setWaits } from '../../../test/attempts.ts';
import { setDesk, storedWorkspaces } from '../../../test/desk.ts';
import { put, treeOf } from '../../../test/files.ts';
import { startHeadless } from '../../../test/headless.ts';
import { createWorld } from '../../../test/world.ts';
import { zuvPaths } from '../../workspaces/main/index.ts';
import { waits } from '../waits.ts';

test('a start brings the skills of the home and of a workspace together, in reach by both paths', async () => {
  const world = setDesk(createWorld(), { app: [null] });
  const app = join(world.root, 'app');
  put(world.home, { '.claude/skills/pdf/SKILL.md': 'x', '.claude/skills/pdf/node_modules/a/b.js': 'y' });
  put(app, { '.claude/skills/git/SKILL.md': 'z' });
  const { api } = await startHeadless(world);
  const workspaces = storedWorkspaces(world);
  await api.wsMeet(workspaces);
  await api.linkProjects(workspaces.map(({ folder }) => folder));

  const library = join(world.home, '.claude/skills');
  // Sorted, because only the set of skills matters here and not the order of the list.
  await expect.poll(async () => (await api.skillsList()).map(({ dir }) => dir).sort()).toEqual(['git', 'pdf']);
  await expect.poll(() => fs.realpathSync(library)).toBe(fs.realpathSync(zuvPaths(world.root).skills));
  for (const skills of [library, zuvPaths(world.root).skills]) {
    expect(fs.readFileSync(join(skills, 'pdf/node_modules/a/b.js'), 'utf8')).toBe('y');
    expect(fs.readFileSync(join(skills, 'git/SKILL.md'), 'utf8')).toBe('z');
  }
  // The workspace's skill was moved and not copied: nothing of it stays behind in the project.
  expect(treeOf(join(app, '.claude'))).toEqual({});
});

test('a start gives every agent the skills of the application, and the next one only puts back what is always ours', async () => {
  setWaits(waits, { seeding: 1 });
  const world = createWorld();
  fs.cpSync('skills', join(world.folder, 'app/skills'), { recursive: true });
  const library = join(world.home, '.claude/skills');
  put(library, { 'opus/SKILL.md': 'mine', 'brainstorming/SKILL.md': 'mine', 'pdf/SKILL.md': 'mine' });
  const { api } = await startHeadless(world);
  // `pdf` does not come with the application, so it has to be added to the expected names.
  const names = [...fs.readdirSync('skills'), 'pdf'].sort();
  await expect.poll(async () => (await api.skillsList()).map(({ dir }) => dir).sort()).toEqual(names);
  expect(fs.readlinkSync(library)).toBe(zuvPaths(world.root).skills);
  const textOf = (name: string) => fs.readFileSync(join(library, name, 'SKILL.md'), 'utf8');
  await expect.poll(() => textOf('opus')).toBe(fs.readFileSync('skills/opus/SKILL.md', 'utf8'));
  // A skill of the user's that shares a name with one of ours is kept, apart from `opus`, which
  // was replaced just above.
  expect([textOf('brainstorming'), textOf('pdf')]).toEqual(['mine', 'mine']);
  for (const home of [join(world.home, '.codex'), join(world.profile, 'zuv-codex')]) {
    // `pdf` is absent here: these two homes get the skills of the application and not the user's
    // own.
    await expect.poll(() => fs.readdirSync(join(home, 'skills'))).toEqual(fs.readdirSync('skills'));
  }

  put(library, { 'opus/SKILL.md': 'edited', 'grok/SKILL.md': 'edited', 'fact-checker/SKILL.md': 'edited' });
  await startHeadless(world);
  // Joined into one text, so that the poll ends only when neither skill holds the edit. Checking
  // `fact-checker` before that could pass merely because the start had not got to it yet.
  await expect.poll(() => [textOf('opus'), textOf('grok')].join()).not.toContain('edited');
  expect(textOf('fact-checker')).toBe('edited');
});
