/*
 * Drives createSmallDocument on files in a new folder and checks what it reads, what it leaves on
 * disk and when it throws. Tests plant raw copies with put where they need them, work through the
 * document that open makes, and compare the text of the files afterwards. A document remembers the
 * value it last read or saved, so a test that opens the same file again sees just what the copies
 * hold.
 */
import * as fs from 'node:fs';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { manualClock } from '../../../test/clock.ts';
import { systemError, watchedFs } from '../../../test/faults.ts';
import { filesIn } from '../../../test/files.ts';
import { createWorld } from '../../../test/world.ts';
import { createSmallDocument } from './two-copy-small.ts';

const isNames = (value: unknown): value is string[] => Array.isArray(value) && !value.includes('');

function place() {
  const folder = join(createWorld().folder, 'new');
  fs.mkdirSync(folder);
  const file = join(folder, 'names');
  const put = (main?: string, second?: string) => {
    if (main !== undefined) fs.writeFileSync(file, main);
    if (second !== undefined) fs.writeFileSync(`${file}.bak`, second);
  };
  return { folder, file, put, files: () => filesIn(folder) };
}

function open(file: string, disk = fs) {
  const services = { fs: disk, platform: 'linux' as const, clock: manualClock() };
  return createSmallDocument<string[]>(services, {
    file,
    cap: 100,
    valid: isNames,
    empty: () => [],
    unreadable: 'names_unavailable',
    // Names on disk stay in front and a known name is added behind them once: [theirs, third]
    // joined with [ours, third] gives [theirs, third, ours].
    merge: (onDisk, known) => [...new Set([...onDisk, ...known])],
  });
}

/**
 * The key order matters, since the text is compared with the files character by character.
 */
const copy = (gen: number, ...value: string[]) => JSON.stringify({ _zuvTgGen: gen, value });
const BOTH = (text: string) => ({ names: text, 'names.bak': text });

// The last column is one more than the generation that was read, which counts as 0 without files
// or without an envelope. With 5 in the main copy and 6 in the second, the main one is a leftover
// of the cut save: b is read alone, a is not joined to it, and the next save writes 7.
test.each<[string, string | undefined, string | undefined, string[], number]>([
  ['nothing yet', undefined, undefined, [], 1],
  ['a value without an envelope, of an older version', '["old"]', undefined, ['old'], 1],
  ['a save that was cut between its two renames', copy(5, 'a'), copy(6, 'b'), ['b'], 7],
  ['a main copy that is damaged', '{"_zuvTg', copy(3, 'b'), ['b'], 4],
])('%s is read, and the next save writes both copies', (_, main, second, value, gen) => {
  const { file, put, files } = place();
  put(main, second);
  const document = open(file);
  expect(document.read()).toEqual(value);
  document.save([...value, 'new']);
  expect(files()).toEqual(BOTH(copy(gen, ...value, 'new')));
});

test.each([
  ['both damaged', '{"_zuvTg', ''],
  ['one damaged, the other missing', undefined, '[""]'],
])('with the copies %s, the document is neither empty nor written over', (_, main, second) => {
  const { file, put, files } = place();
  put(main, second);
  const before = files();
  const document = open(file);
  // The value to save passes isNames, so it is the look at the files that throws, before any draft
  // is made.
  for (const step of [document.read, () => document.save(['new'])]) expect(step).toThrow('names_unavailable');
  expect(files()).toEqual(before);
});

test('a copy that nobody can read just now steps aside, and is not lost; saves go on however often that happens', () => {
  const { file, put, files } = place();
  put(copy(5, 'a'), copy(6, 'b'));
  const disk = watchedFs(({ name, path }) => {
    // Drafts end in .tmp and still open, so a save can be written while the published second copy
    // cannot be read.
    if (name === 'open' && path.endsWith('.bak')) throw systemError('EIO');
  });
  const document = open(file, disk);
  expect(document.read()).toEqual(['a']);
  document.save(['a', 'new']);
  // Generation 6 appears twice: the save counts on from the 5 it could read, and the unread 6
  // keeps its bytes under another name.
  expect(files()).toEqual({ ...BOTH(copy(6, 'a', 'new')), 'names.bak.inaccesible': copy(6, 'b') });
  // Each save publishes a second copy that again fails to open, so the next save has to move that
  // one aside too.
  for (const name of ['c', 'd', 'e', 'f']) document.save([name]);
  expect(open(file).read()).toEqual(['f']);
});

test('a save that changes nothing writes nothing, and a refused one neither; no folder is made', () => {
  const { folder, file, files } = place();
  const written: string[] = [];
  const document = open(
    file,
    watchedFs(({ name, path }) => name === 'writeFile' && written.push(basename(path))),
  );
  // While no copy exists, a value equal to that of empty() counts as saved already.
  document.save([]);
  expect(written).toEqual([]);
  document.save(['a']);
  written.length = 0;
  document.save(['a']);
  // The first value fails isNames. The second passes, but 100 characters and the envelope exceed
  // the cap of 100, which is checked before a draft is written.
  for (const value of [[''], ['x'.repeat(100)]]) expect(() => document.save(value)).toThrow();
  expect([written, files()]).toEqual([[], BOTH(copy(1, 'a'))]);

  fs.renameSync(folder, `${folder} moved`);
  expect(() => document.save(['b'])).toThrow('ENOENT');
  expect(fs.existsSync(folder)).toBe(false);
});

test('what another program puts in place is joined with what was known here, until both copies are taken away', () => {
  const { file, put, files } = place();
  const document = open(file);
  document.save(['ours']);
  put(copy(9, 'theirs'), copy(9, 'third'));
  const all = ['theirs', 'third', 'ours'];
  // Both copies have generation 9, so the main one wins, the second is joined to it and ours comes
  // last, from memory. The second read finds the same bytes and answers the joined value again.
  expect([document.read(), document.read()]).toEqual([all, all]);
  document.save(document.read());
  expect(files()).toEqual(BOTH(copy(10, ...all)));

  for (const name of Object.keys(files())) fs.rmSync(join(file, '..', name));
  expect(document.read()).toEqual([]);
});

// Three saves bring the files to generation 3. A main copy at 1 is two behind, and a cut save
// leaves it just one behind, so it counts as foreign and is joined. On a tie at 3 the main copy
// wins whatever the file times, which keeps c in front.
test.each<[string, string | undefined, string | undefined]>([
  ['the main copy, after fewer saves', copy(1, 'theirs'), undefined],
  ['the second copy, after fewer saves', undefined, copy(1, 'theirs')],
  ['the second copy, after as many saves', undefined, copy(3, 'theirs')],
])('a save between the two copies that a sync client brings loses nothing: first came %s', (_, main, second) => {
  const { file, put } = place();
  const document = open(file);
  for (const name of ['a', 'b', 'c']) document.save([name]);
  put(main, second);
  // A save joins nothing by itself and replaces the losing copy, so theirs survives only because
  // the caller reads first and saves what it got.
  document.save([...document.read(), 'new']);
  expect(open(file).read()).toEqual(['c', 'theirs', 'new']);
});
