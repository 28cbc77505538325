import { once } from 'node:events';
import * as fs from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { put } from '../../../../test/files.ts';
import { guardFolders, type HeldFolder } from './guard.ts';
import { createWorkingFolders } from './index.ts';

function open() {
  const { services, world } = testContext();
  const spawn = vi.fn(services.spawn);
  const folders = createWorkingFolders({ ...services, spawn: spawn as never });
  const root = join(fs.realpathSync(world.folder), 'tienda');
  put(root, { 'src/a.txt': 'dentro', 'b.txt': '' });
  return { folders, spawn, root, identity: fs.statSync(root) };
}

test('without a held folder a child starts exactly as asked', async () => {
  const { folders, spawn, root } = open();
  const options = { cwd: root, stdio: 'ignore' as const };
  await once(folders.spawn('true', [], options), 'exit');
  expect([spawn.mock.lastCall, folders.active()]).toEqual([['true', [], options], 0]);
});

test('a folder that was exchanged after the check misleads neither children nor files', async () => {
  const { folders, root, identity } = open();
  expect(folders.register(root, undefined)).toEqual({ ok: false, error: 'cwd_mismatch' });
  expect(folders.register(root, { dev: identity.dev, ino: 1 })).toEqual({ ok: false, error: 'cwd_mismatch' });
  const held = folders.register(root, identity);
  if (!held.ok) throw new Error(held.error);

  fs.renameSync(root, `${root}-2`);
  put(`${root}-3`, { 'src/a.txt': 'otra' });
  const child = folders.spawn('cat', ['a.txt'], { cwd: join(root, 'src'), stdio: ['ignore', 'pipe', 'ignore'] });
  const [text] = await once(child.stdout as NodeJS.ReadableStream, 'data');
  expect(String(text)).toBe('dentro');
  expect(() => fs.readFileSync(join(root, 'src/a.txt'))).toThrow('cwd_mismatch');
  expect(fs.readFileSync(join(`${root}-2`, 'src/a.txt'), 'utf8')).toBe('dentro');

  expect(await folders.purgeContents(held.id)).toEqual({ ok: true, dev: identity.dev, ino: identity.ino });
  expect([fs.readdirSync(`${root}-2`), fs.existsSync(`${root}-3/src/a.txt`)]).toEqual([[], true]);
  expect([folders.release(held.id), folders.release(held.id), folders.active()]).toEqual([true, false, 0]);
  expect(fs.existsSync(root)).toBe(false);
});

test('a folder that is released while it is emptied takes no other with it', async () => {
  const { folders, root, identity } = open();
  const held = folders.register(root, identity);
  if (!held.ok) throw new Error(held.error);
  put(`${root}-2`, { 'b.txt': '' });
  const emptied = folders.purgeContents(held.id);
  folders.release(held.id);
  const other = fs.openSync(`${root}-2`, 'r');
  expect((await emptied).ok).toBe(true);
  fs.closeSync(other);
  expect([fs.readdirSync(root), fs.readdirSync(`${root}-2`)]).toEqual([[], ['b.txt']]);
});

test('a reserved folder is deleted, and never another in its place', () => {
  const { folders, root, identity } = open();
  fs.renameSync(root, `${root}-2`);
  put(root, { 'mine.txt': '' });
  expect(folders.deleteReservedDirectorySync(root, identity)).toEqual({ ok: false, error: 'cwd_mismatch' });
  expect(fs.readdirSync(root)).toEqual(['mine.txt']);
  expect(folders.deleteReservedDirectorySync(`${root}-2`, identity)).toEqual({ ok: true });
  expect([fs.existsSync(`${root}-2`), folders.active()]).toEqual([false, 0]);
});

test('however many folders were held, each is looked at once', () => {
  const looks = vi.fn(() => [][Symbol.iterator]());
  const folders = Object.assign(new Set<HeldFolder>(), { [Symbol.iterator]: looks });
  for (let times = 0; times < 3; times++) guardFolders(folders);
  fs.existsSync('/');
  expect(looks).toHaveBeenCalledTimes(1);
});
