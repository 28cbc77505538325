/*
 * Checks the rules by which crearDocumento writes and reads its pair of files: the order of
 * flushes and renames, the refusal of bad generations and missing folders, the choice between two
 * differing copies, and the slots for copies set aside. Tests write through escribe, overwrite the
 * copies with put where they need a certain state, and judge the result by estado or by the files
 * themselves.
 */
import * as fs from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { watchedFs } from '../../../test/faults.ts';
import { createWorld } from '../../../test/world.ts';
import { crearDocumento } from './two-copy.ts';

function open(disk = fs) {
  const folder = join(createWorld().folder, 'new');
  fs.mkdirSync(folder);
  const file = join(folder, 'doc');
  const valid = (value: unknown): value is string => typeof value === 'string';
  return crearDocumento({ fs: disk, platform: 'linux' }, file, 100, valid, Date.now);
}

/**
 * Sets the file time by hand, in seconds, because it decides between copies of the same generation
 * and two quick writes could not be told apart reliably.
 */
function put(path: string, text: string, mtime: number): void {
  fs.writeFileSync(path, text);
  fs.utimesSync(path, mtime, mtime);
}

test('both copies are on the device before either is published, the second one first', () => {
  const steps: string[] = [];
  const document = open(
    watchedFs(({ name, path }) => /^(fsync|rename)$/.test(name) && steps.push(`${name} ${basename(path)}`)),
  );
  document.escribe(7, 'ñ', { extra: { _zuvTgApartada: 3, _zuvTgBase: undefined } });
  // A crash between the two renames leaves the new generation whole in the second copy and the old
  // one in the main copy, so a read finds either way a complete document. Flushing the folder in
  // between puts the first rename on the device before the second starts.
  expect(steps).toEqual([
    'fsync doc.tmp',
    'fsync doc.bak.tmp',
    'rename doc.bak.tmp',
    'fsync new',
    'rename doc.tmp',
    'fsync new',
  ]);
  for (const copy of [document.file, document.bak]) {
    expect(fs.readFileSync(copy, 'utf8')).toBe('{"_zuvTgGen":7,"_zuvTgApartada":3,"value":"ñ"}');
    expect(fs.statSync(copy).mode & 0o777).toBe(0o600);
  }
  expect(document.genEnDisco()).toBe(7);
});

test('a write does not bring back a folder that went away', () => {
  const document = open();
  document.escribe(1, 'x');
  const folder = join(document.file, '..');
  fs.renameSync(folder, `${folder} moved`);
  // The elements are evaluated in order, so the folder is looked for after the failed write.
  expect([document.escribe(1, 'y'), fs.existsSync(folder)]).toEqual([{ ok: false, error: 'ENOENT' }, false]);
});

test('a generation that could not be read back is never written', () => {
  const document = open();
  // From 2 ** 53 on, adding 1 may give the same number, so generations could no longer be told
  // apart. The refusal comes before any draft, and the document still reads as generation 0.
  expect(document.escribe(2 ** 53, 'x')).toEqual({ ok: false, error: 'invalid' });
  expect(document.estado()).toMatchObject({ ok: true, gen: 0, value: null });
});

// Each pair is a generation and a file time. With 1 against 2 the times 20 and 10 are not looked
// at, and the loser is a mere ancestor, so it is not reported. With 2 against 2 the later time
// wins and the loser is handed out, as neither follows from the other.
test.each([
  ['the higher generation, however old its file', [1, 20], [2, 10], 'second', undefined],
  ['the later file of one generation', [2, 10], [2, 20], 'second', 'main'],
  ['the main copy on a tie', [2, 10], [2, 10], 'main', 'second'],
] as const)('the winner is %s', (_, main, second, winner, loser) => {
  const document = open();
  document.escribe(1, '');
  put(document.file, `{"_zuvTgGen":${main[0]},"value":"main"}`, main[1]);
  put(document.bak, `{"_zuvTgGen":${second[0]},"value":"second"}`, second[1]);
  const read = document.estado();
  expect(read.ok && [read.value, read.perdedora?.value, read.repair]).toEqual([winner, loser, true]);
});

test.each([
  'null',
  '{"_zuvTgGen":1}',
  '{"_zuvTgGen":1.5,"value":""}',
  '{"_zuvTgGen":"1","value":""}',
  '{"_zuvTgGen":1,"value":1}',
])('%s is no document', (text) => {
  const document = open();
  document.escribe(1, '');
  // Both copies get the text, since a single readable one would let estado succeed.
  for (const copy of [document.file, document.bak]) put(copy, text, 1);
  expect(document.estado()).toMatchObject({ ok: false, why: 'invalid_schema' });
});

test('a damaged copy takes no slot, and leaves the one in which it waited unread', () => {
  const document = open();
  document.escribe(1, 'aside');
  const { file } = document;
  const slots = ['', '-2', '-3'].map((number) => `${file}.inaccesible${number}`);
  for (const [index, text] of ['{"_zuvTgGen":9,"value":"kept"}', 'torn', 'cut'].entries()) {
    put(slots[index] ?? '', text, 1);
  }
  // All three slots are taken, so nothing can be set aside until rescata has moved the two damaged
  // ones out. The second attempt then gets the slot ending in -2, and the readable copy stays
  // where it was.
  expect(document.copyAside({ path: file })).toBe(false);
  expect(document.rescata().map(({ value }) => value)).toEqual(['kept']);
  expect(document.copyAside({ path: file })).toBe(true);
  expect(document.rescata().map(({ value, path }) => [value, path])).toEqual([
    ['kept', slots[0]],
    ['aside', slots[1]],
  ]);
  const kept = fs.readdirSync(join(file, '..')).filter((name) => name.startsWith('doc.corrupt-'));
  expect(kept.map((name) => fs.readFileSync(join(file, '..', name), 'utf8'))).toEqual(['torn', 'cut']);
});
