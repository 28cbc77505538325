import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openFolderWithoutLinks } from './open-folder.ts';

const NOBODY = 65_534;

test('the way to a folder may lead through parents that nobody can list, but through no link', () => {
  // The folder of the tests is closed to others.
  const place = fs.mkdtempSync(join(fs.realpathSync('/tmp'), 'zuv-way-'));
  const isRoot = process.getuid?.() === 0;
  onTestFinished(() => {
    // Root may list everything.
    if (isRoot) process.seteuid?.(0);
    fs.chmodSync(place, 0o700);
    fs.rmSync(place, { recursive: true });
  });
  fs.mkdirSync(join(place, 'parent', 'data'), { recursive: true });
  fs.writeFileSync(join(place, 'parent', 'data', 'file'), '');
  fs.symlinkSync('parent', join(place, 'link'));
  fs.chmodSync(place, 0o311);
  if (isRoot) process.seteuid?.(NOBODY);
  expect(() => fs.readdirSync(place)).toThrow('EACCES');

  const open = (...names: string[]) =>
    openFolderWithoutLinks({ fs, platform: process.platform }, join(place, ...names));
  const folder = open('parent', 'data');
  expect(fs.readdirSync(folder.path)).toEqual(['file']);
  folder.close();
  expect(() => open('link', 'data')).toThrow('ENOTDIR');
});
