/*
 * Breaks off writes and copies half-way, by handing in a file system with one function replaced,
 * and checks that the final name never shows a partial result. Each test then looks at the folder
 * itself for leftovers, contents and modes.
 */
import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createWorld } from '../../../test/world.ts';
import { copyIfAbsent, writeFileWhole } from './write.ts';

test('a write that fails half-way leaves the old file and no litter', () => {
  const folder = join(createWorld().folder, 'new');
  const file = join(folder, 'pointer');
  writeFileWhole(fs, file, '/old/root');
  function writeFileSync(path: fs.PathOrFileDescriptor): never {
    // Part of the data reaches the draft before the failure, so there is something to clean up.
    fs.writeFileSync(path, '/ne');
    throw new Error('ENOSPC');
  }
  expect(() => writeFileWhole({ ...fs, writeFileSync }, file, '/new/root')).toThrow('ENOSPC');
  expect([fs.readdirSync(folder), fs.readFileSync(file, 'utf8')]).toEqual([['pointer'], '/old/root']);
});

test('a copy cut short by a crash does not count, and the next one is whole', () => {
  const { folder } = createWorld();
  const [source, target] = [join(folder, 'source'), join(folder, 'target')];
  fs.mkdirSync(join(source, 'inner'), { recursive: true, mode: 0o700 });
  fs.writeFileSync(join(source, 'inner', 'key'), 'whole', { mode: 0o600 });
  fs.symlinkSync('inner/key', join(source, 'link'));
  execFileSync('mkfifo', [join(source, 'pipe')]);
  function copyFileSync(_from: fs.PathLike, to: fs.PathLike): never {
    fs.writeFileSync(to, 'wh');
    throw new Error('killed');
  }
  // With rmSync doing nothing the draft stays behind, as after a real crash, and the next copy has
  // to clear it before it builds its own.
  expect(() => copyIfAbsent({ ...fs, copyFileSync, rmSync() {} }, source, target)).toThrow('killed');
  expect(fs.existsSync(target)).toBe(false);

  copyIfAbsent(fs, source, target);
  expect(fs.readdirSync(target)).toEqual(['inner', 'link']);
  expect(fs.readlinkSync(join(target, 'link'))).toBe('inner/key');
  expect(fs.readFileSync(join(target, 'link'), 'utf8')).toBe('whole');
  // statSync follows the link, so 0o600 is the mode of the copied key.
  expect(['link', 'inner'].map((name) => fs.statSync(join(target, name)).mode & 0o777)).toEqual([0o600, 0o700]);
  expect(fs.existsSync(`${target}.partial`)).toBe(false);
});
