import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { type FileOperation, systemError, watchedFs } from '../../../../test/faults.ts';
import { type Files, put, treeOf } from '../../../../test/files.ts';
import { ensureSymlink } from './symlink.ts';

function start(see: (operation: FileOperation) => void = () => {}) {
  const context = testContext({ services: { fs: watchedFs(see) } });
  const { home, root } = context.world;
  return { context, claude: join(home, '.claude'), target: join(root, 'skills') };
}

test.each<[string, Files, Files, Files]>([
  ['nothing', {}, {}, {}],
  ['a dangling link', { skills: '-> nowhere' }, {}, {}],
  ['another link', { skills: '-> other', 'other/a': 'x' }, { 'other/a': 'x' }, {}],
  ['a file', { skills: 'x' }, { ASIDE: 'x' }, {}],
  ['nothing, after a run that was cut short', { 'skills.partial': '-> other' }, {}, {}],
  [
    'a folder',
    { 'skills/own/a': 'theirs', 'skills/new/a': 'x', 'skills/linked': '-> /elsewhere' },
    { 'ASIDE/own/a': 'theirs', 'ASIDE/new/a': 'x', 'ASIDE/linked': '-> /elsewhere' },
    { 'new/a': 'x', linked: '-> /elsewhere' },
  ],
])('a link takes the place of %s', (_, before, beside, gained) => {
  const { context, claude, target } = start();
  put(claude, before);
  put(target, { 'own/a': 'ours' });
  for (const _time of [1, 2]) ensureSymlink(context, join(claude, 'skills'), target);
  const aside = `skills.pre-zuv-${context.clock.now()}`;
  const kept = Object.entries(beside).map(([name, text]) => [name.replace('ASIDE', aside), text]);
  expect(treeOf(claude)).toEqual({ skills: `-> ${target}`, ...Object.fromEntries(kept) });
  expect(treeOf(target)).toEqual({ 'own/a': 'ours', ...gained });
});

test.each([
  ['symlink', 'skills.partial'],
  ['rename', 'skills'],
  ['rename', 'skills.partial'],
])('what is there stays in use when a link cannot take its place: %s of %s', (step, refused) => {
  const { context, claude, target } = start(({ name, path, to = '' }) => {
    const place = name === 'symlink' ? to : path;
    if (name === step && place.endsWith(`/${refused}`)) throw systemError('ENOSPC');
  });
  for (const before of [{ 'skills/own/a': 'x' }, { skills: '-> other' }] as Files[]) {
    fs.rmSync(claude, { recursive: true, force: true });
    put(claude, before);
    ensureSymlink(context, join(claude, 'skills'), target, true);
    expect(treeOf(claude)).toEqual(before);
  }
});

test('a folder whose copy failed stays in place', () => {
  const { context, claude, target } = start(({ name }) => {
    if (name === 'copyFile') throw systemError('ENOSPC');
  });
  put(claude, { 'skills/own/a': 'x' });
  ensureSymlink(context, join(claude, 'skills'), target);
  expect([treeOf(claude), treeOf(target)]).toEqual([{ 'skills/own/a': 'x' }, {}]);
});
