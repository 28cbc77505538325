import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type FileOperation, systemError, watchedFs } from '../../../test/faults.ts';
import { filesIn, put } from '../../../test/files.ts';
import { createWorld } from '../../../test/world.ts';
import { copyTreeAsync } from './copy.ts';
import { removeTreeAsync } from './tree.ts';

const FILES = { 'store.json': 'old', 'store.json.tmp': 'new', 'a/one': '1', 'b/two': '2' };

function setUp() {
  const { folder } = createWorld();
  const [source, target] = [join(folder, 'source'), join(folder, 'target')];
  put(source, FILES);
  const copy = (see: (operation: FileOperation) => void = () => {}) =>
    copyTreeAsync({ fs: watchedFs(see), platform: 'linux' }, source, target);

  /** Lets another program act just before the first operation of that name on that entry. */
  function copyWhile(name: string, entry: string, act: () => void) {
    let done = false;
    return copy((operation) => {
      if (done || operation.name !== name || operation.path !== join(source, entry)) return;
      done = true;
      act();
    });
  }
  return { folder, source, target, copy, copyWhile };
}

test('links keep their text, modes stay, a FIFO is left out, and a name need not be text', async () => {
  const { source, target, copy } = setUp();
  const notText = (folder: string) => Buffer.concat([Buffer.from(`${folder}/caf`), Buffer.of(0xe9)]);
  fs.writeFileSync(notText(source), 'latin');
  fs.symlinkSync('../nowhere', join(source, 'a/link'));
  fs.symlinkSync(source, join(source, 'a/cycle'));
  execFileSync('mkfifo', [join(source, 'pipe')]);
  fs.chmodSync(join(source, 'b/two'), 0o751);
  fs.chmodSync(join(source, 'b'), 0o555);
  await copy();

  expect(fs.readFileSync(notText(target), 'utf8')).toBe('latin');
  expect(['link', 'cycle'].map((name) => fs.readlinkSync(join(target, 'a', name)))).toEqual(['../nowhere', source]);
  expect(fs.existsSync(join(target, 'pipe'))).toBe(false);
  expect(['b', 'b/two'].map((name) => fs.statSync(join(target, name)).mode & 0o777)).toEqual([0o555, 0o751]);

  await removeTreeAsync(fs, target);
  expect([fs.existsSync(target), fs.existsSync(join(source, 'a/one'))]).toEqual([false, true]);
  await removeTreeAsync(fs, source);
});

test.each(['lstat', 'copyFile'])('a temporary file that is renamed before its %s does no harm', async (name) => {
  const { source, target, copyWhile } = setUp();
  await copyWhile(name, 'store.json.tmp', () => fs.renameSync(`${source}/store.json.tmp`, `${source}/store.json`));
  expect(filesIn(target)).toEqual({ 'store.json': expect.stringMatching(/^(old|new)$/), 'a/one': '1', 'b/two': '2' });
});

test.each(['lstat', 'readdir'])('a folder that is renamed before its %s is copied under its new name', async (name) => {
  const { source, target, copyWhile } = setUp();
  await copyWhile(name, 'b', () => fs.renameSync(join(source, 'b'), join(source, 'c')));
  expect(filesIn(target)).toEqual(filesIn(source));
});

test('a file that is missing for a moment is copied', async () => {
  const { target, copy } = setUp();
  const failures = [systemError('ENOENT')];
  await copy(({ name }) => {
    if (name === 'copyFile' && failures.length > 0) throw failures.pop();
  });
  expect(filesIn(target)).toEqual(FILES);
});

test.each(['source', 'target'])('it fails when the whole %s goes away half-way', async (name) => {
  const { folder, copyWhile } = setUp();
  const unplug = () => fs.renameSync(join(folder, name), join(folder, 'elsewhere'));
  await expect(copyWhile('lstat', 'b', unplug)).rejects.toMatchObject({ code: 'ENOENT' });
});
