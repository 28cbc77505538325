import { execFileSync } from 'node:child_process';
import * as fs from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createWorld } from '../../../test/world.ts';
import { KiB, MiB } from '../sizes.ts';
import {
  readFileBounded,
  readFileBufBounded,
  readFileBufStrict,
  readHeadUtf8,
  readTailUtf8,
  scanTailLines,
} from './read.ts';
import type { FileSystem } from './services.ts';

const newPath = () => join(createWorld().folder, 'store');

function fileWith(text: string): string {
  const file = newPath();
  fs.writeFileSync(file, text);
  return file;
}

/** Notes the length of each read and the open descriptors; `allow` cuts a read short or fails it. */
function watched(allow = (length: number, _offset: number) => length) {
  const reads: number[] = [];
  const open = new Set<number>();

  function watchHandle(handle: FileHandle) {
    open.add(handle.fd);
    return {
      stat: () => handle.stat(),
      close() {
        open.delete(handle.fd);
        return handle.close();
      },
      read(bytes: Buffer, at: number, length: number, offset: number) {
        reads.push(length);
        return handle.read(bytes, at, allow(length, offset), offset);
      },
    };
  }

  const watching = {
    ...fs,
    promises: { open: (file: string, flags: number) => fs.promises.open(file, flags).then(watchHandle) },
    openSync(file: string, flags: number) {
      const fd = fs.openSync(file, flags);
      open.add(fd);
      return fd;
    },
    closeSync(fd: number) {
      open.delete(fd);
      fs.closeSync(fd);
    },
    readSync(fd: number, bytes: Buffer, at: number, length: number, offset: number) {
      reads.push(length);
      return fs.readSync(fd, bytes, at, allow(length, offset), offset);
    },
  };
  return { fs: watching as unknown as FileSystem, reads, open };
}

test.each(['', '0123456789', 'añ€😀'])('reads "%s", at exactly the cap, through short reads', (text) => {
  const [file, bytes] = [fileWith(text), Buffer.from(text)];
  const slow = watched((length) => Math.min(length, 3));
  expect(readFileBounded(slow.fs, file, bytes.length)).toEqual({ ok: true, text, size: bytes.length });
  expect(readFileBufBounded(slow.fs, file, bytes.length)).toEqual(bytes);
  expect(readFileBufStrict(slow.fs, file, bytes.length)).toEqual(bytes);
  expect(slow.open.size).toBe(0);
});

test('refuses one byte more than the cap without reading', () => {
  const [file, watch] = [fileWith('0123456789'), watched()];
  expect(readFileBounded(watch.fs, file, 9)).toEqual({ ok: false, reason: 'too-big', size: 10 });
  expect(readFileBufBounded(watch.fs, file, 9)).toBeNull();
  expect(() => readFileBufStrict(watch.fs, file, 9)).toThrow('store is 10 bytes, over the safety cap');
  expect([watch.reads, watch.open.size]).toEqual([[], 0]);
});

test('a file that shrinks while it is read is an error for the strict reader only', () => {
  const file = fileWith('0123456789');
  const shrunk = watched((_length, offset) => 4 - offset).fs;
  expect(readFileBounded(shrunk, file, 99)).toEqual({ ok: true, text: '0123', size: 4 });
  expect(readFileBufBounded(shrunk, file, 99)).toEqual(Buffer.from('0123'));
  expect(() => readFileBufStrict(shrunk, file, 99)).toThrow('store could not be read fully');
});

test.each<[string, (path: string) => unknown, string]>([
  ['nothing', () => {}, 'enoent'],
  ['a folder', (path) => fs.mkdirSync(path), 'error'],
  ['a FIFO', (path) => execFileSync('mkfifo', [path]), 'error'],
  ['a link to itself', (path) => fs.symlinkSync(path, path), 'error'],
  ['a file on a failing disk', (path) => fs.writeFileSync(path, 'x\n'), 'error'],
])('%s in the place of the file', async (_name, make, reason) => {
  const path = newPath();
  make(path);
  const { fs: failing, open } = watched(() => {
    throw new Error('EIO');
  });
  expect(readFileBounded(failing, path, 8)).toMatchObject({ ok: false, reason });
  expect(readFileBufBounded(failing, path, 8)).toBeNull();
  expect([readHeadUtf8(failing, path), readTailUtf8(failing, path)]).toEqual(['', '']);
  expect(await scanTailLines(failing, path, () => true)).toBeUndefined();
  if (reason === 'enoent') expect(readFileBufStrict(failing, path, 8)).toBeNull();
  else expect(() => readFileBufStrict(failing, path, 8)).toThrow();
  expect(open.size).toBe(0);
});

test.each([
  { text: '', cap: 10, tail: '', head: '', partial: '' },
  { text: 'one\ntwo', cap: 7, tail: 'one\ntwo', head: 'one\ntwo', partial: 'one\ntwo' },
  { text: 'one\ntwo\nthree', cap: 8, tail: 'three', head: 'one\ntwo\n', partial: 'one\ntwo\n' },
  { text: `${'x'.repeat(19)}\n`, cap: 10, tail: '', head: '', partial: 'x'.repeat(10) },
  { text: 'abcdef', cap: 3, tail: '', head: '', partial: 'abc' },
  { text: '€\n€', cap: 6, tail: '€', head: '€\n', partial: '€\n\ufffd' },
])('head and tail of $text with cap $cap', ({ text, cap, tail, head, partial }) => {
  const file = fileWith(text);
  expect(readTailUtf8(fs, file, cap)).toBe(tail);
  expect(readHeadUtf8(fs, file, cap)).toBe(head);
  expect(readHeadUtf8(fs, file, cap, { keepPartialLine: true })).toBe(partial);
});

test.each([
  { behind: KiB, options: {}, found: 'new', read: 256 * KiB },
  { behind: 2 * MiB, options: {}, found: 'new', read: 2 * MiB + 256 * KiB },
  { behind: 6 * MiB, options: {}, found: null, read: 4 * MiB },
  { behind: KiB, options: { cap: Number.NaN }, found: 'new', read: 256 * KiB },
  { behind: MiB, options: { cap: 20_000 }, found: null, read: 20_000 },
  { behind: KiB, options: { word: 'old' }, found: 'old', read: 256 * KiB },
])('scans for a line $behind bytes from the end with $options', async ({ behind, options, found, read }) => {
  const filler = (bytes: number) => `${'x'.repeat(KiB - 1)}\n`.repeat(bytes / KiB);
  const file = fileWith(`${filler(5 * MiB)}hit old\nhit new\n${filler(behind)}`);
  const watch = watched();
  expect(await scanTailLines(watch.fs, file, (line) => line.startsWith('hit') && line.slice(4), options)).toBe(found);
  expect([watch.reads.reduce((sum, length) => sum + length), watch.open.size]).toEqual([read, 0]);
});

test('a scan stops once it has covered the whole file', async () => {
  const watch = watched();
  expect(await scanTailLines(watch.fs, fileWith('a\nb\n'), () => null)).toBeNull();
  expect(watch.reads).toEqual([4]);
});

test('a scan of a file that shrinks meanwhile fails, and shows its test no line', async () => {
  const shrunk = watched((length) => length - 1).fs;
  expect(await scanTailLines(shrunk, fileWith('a\nb\n'), (line) => line)).toBeUndefined();
});
