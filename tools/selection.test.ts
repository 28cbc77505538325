import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { concerns, select } from './selection.ts';

test.each([
  [
    ['./src/base', 'tools/layers.ts', '-t', 'a name'],
    ['src/base/', 'tools/layers.ts'],
    ['-t', 'a name'],
  ],
  [[resolve('src/base')], ['src/base/'], []],
  [['src/base', '.'], [], []],
  [['--project', 'unit'], [], ['--project', 'unit']],
])('%j selects %j', (args, paths, options) => {
  expect(select(args)).toEqual({ ok: true, paths, options });
});

test.each(['no/such/folder', '..'])('%s is refused', (path) => {
  expect(select(['src/base', path])).toEqual({ ok: false, error: expect.stringContaining(path) });
});

test.each([
  ['src/base/ids.ts(1,14): error TS2322', true],
  ['src/board/records.ts(1,14): error TS2322', false],
  ["tools/targets/base.json(11,21): error TS5023: Unknown compiler option 'strikt'.", true],
  ['spawn node_modules/.bin/tsc ENOENT', true],
])('%s concerns src/base: %s', (finding, expected) => {
  expect(concerns(['src/base/'], finding)).toBe(expected);
});
