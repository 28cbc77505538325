import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { MODELS, openTurns } from '../../../../test/agent-work.ts';
import { openChat } from '../../../../test/chat.ts';
import { testContext } from '../../../../test/context.ts';
import { type Files, put, treeOf } from '../../../../test/files.ts';
import { git } from '../../../../test/git.ts';
import { useRoot } from '../../../../test/profile.ts';
import { createWorld } from '../../../../test/world.ts';
import { encodeProj, linkProjectDir, renewMemory } from './index.ts';

function clean(folder: string, ...more: string[]): void {
  git(folder, 'init', '-q');
  git(folder, 'clean', '-fdxq', ...more);
}

test('after `git clean -fdx` the next turn of `claude` leaves its transcript in the workspace again', async () => {
  const world = createWorld();
  const { context, channels, agents } = await openTurns(world);
  onTestFinished(agents.processes.killAllRuns);
  const app = join(world.root, 'app');
  put(app, { 'PROMPT.md': 'x' });
  await linkProjectDir(context, app);
  const { say } = openChat(channels, { model: MODELS.claude, cwd: app });
  const transcripts = () => Object.keys(treeOf(join(app, '.zuv'))).filter((name) => name.endsWith('.jsonl')).length;
  await say('Uno');
  clean(app, '-e', '.zuv');
  expect([transcripts(), fs.existsSync(join(app, 'PROMPT.md'))]).toEqual([1, false]);
  clean(app);
  expect(transcripts()).toBe(0);
  expect(await say('Dos')).toMatchObject({ ok: true });
  expect(transcripts()).toBe(1);
});

test('only what a link of the application leads to is made anew, while its workspace is there', async () => {
  const context = testContext();
  Object.assign(context.known, { isKnown: () => false });
  useRoot(context);
  const { home, root } = context.world;
  const app = join(root, 'app');
  const place = join(home, '.claude/projects', encodeProj(app));
  const renewed = (before: Files, projects: Files) => {
    fs.rmSync(app, { recursive: true, force: true });
    fs.rmSync(place, { recursive: true, force: true });
    put(root, before);
    put(place, projects);
    renewMemory(context, app);
    return Object.keys(treeOf(root)).filter((name) => name.startsWith('app/'));
  };
  const ours = { '': `-> ${app}/.zuv` };
  const rules = 'app/.zuv/.gitignore';
  expect(renewed({ 'app/a': '' }, ours)).toEqual([rules, 'app/a']);
  expect(renewed({ 'app/.zuv/loops.json': '[]' }, ours)).toEqual([rules, 'app/.zuv/loops.json']);
  expect(renewed({ 'app/a': '' }, { '': `-> ${home}/elsewhere` })).toEqual(['app/a']);
  expect(renewed({ 'app/a': '' }, { 'a.jsonl': 'x' })).toEqual(['app/a']);
  expect(renewed({ 'app/.zuv': `-> ${home}` }, ours)).toEqual(['app/.zuv']);
  expect(renewed({}, ours)).toEqual([]);
  expect(fs.existsSync(join(home, '.gitignore'))).toBe(false);
});
