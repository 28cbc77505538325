import { expect, test } from 'vitest';
import { createRebase } from './rebase.ts';

const STAYS = undefined;

test.each<[string, string, string, string, string | undefined]>([
  ['a path inside', '/a/Root', '/b/Root', '/a/Root/ws1 and /a/Root/ws2', '/b/Root/ws1 and /b/Root/ws2'],
  ['the root itself', '/a/Root', '/b/Root', '/a/Root', '/b/Root'],
  ['the root at the end of a line', '/a/Root', '/b/Root', '/a/Root\nnext', '/b/Root\nnext'],
  ['siblings', '/a/Root', '/b/Root', '/a/Root-backup/x /a/Roots /a/Root 2/x', STAYS],
  ['trailing slashes', '/a/Root//', '/b/Root/', '/a/Root/x', '/b/Root/x'],
  ['dollar signs', '/a/Root', "/b/$&$1$'", '/a/Root/x', "/b/$&$1$'/x"],
  ['quotes and backslashes', '/a/"R"\\(.*)', '/b/\\"', '/a/"R"\\(.*)/x', '/b/\\"/x'],
  ['the tail of other paths', '/data', '/new', '/home/u/data/x /v2/data/x /a_/data/ a-/data/ ./data/ ~/data/', STAYS],
  ['names in other scripts', '/data', '/new', '/año/data/x /cafe\u0301/data/x /文書/data/x /𠮷/data/x', STAYS],
  ['after control characters', '/data', '/new', 'a\n/data/x\t/data/y\u001f/data/z', 'a\n/new/x\t/new/y\u001f/new/z'],
  ['after a backslash and a real letter', '/data', '/new', 'a\\n/data/x a\\u0020/data/x', STAYS],
  ['after a backslash and a newline', '/data', '/new', 'a\\\n/data/x', 'a\\\n/new/x'],
  ['in links and markup', '/data', '/new', '[x](file:///data/x) src="/data/y"', '[x](file:///new/x) src="/new/y"'],
  ['a folder named like the root', '/data', '/new', '/data/data/x', '/new/data/x'],
  ['a new root that ends in the old', '/data', '/mnt/Disk (2)/data', '/data/x', '/mnt/Disk (2)/data/x'],
  ['a new root inside the old', '/x/T', '/x/T/T', '/x/T/a /x/T/Ts/b /x/T', '/x/T/T/a /x/T/T/Ts/b /x/T/T'],
  ['a path that reads as new already', '/x/T', '/x/T/T', '/x/T/T/a /x/T/T', STAYS],
  ['a new root above the old', '/x/T/T', '/x/T', '/x/T/T/a /x/T/T/Ts /x/T/T', '/x/T/a /x/T/Ts /x/T'],
  ['a path that would read as old again', '/x/T/T', '/x/T', '/x/T/T/T/a', STAYS],
])('%s', (_name, from, to, before, after) => {
  const rebase = createRebase(from, to);
  const once = rebase?.(JSON.stringify([before])) ?? '';
  expect(JSON.parse(once)).toEqual([after ?? before]);
  expect(rebase?.(once)).toBe(once);
});

test.each([
  ['/data', '/new'],
  ['"\\u00f1/data/x"', STAYS],
  ['"\\ud842\\udfb7/data/x"', STAYS],
  ['"a\\u00a0/data/x"', '"a\\u00a0/new/x"'],
])('judges the decoded neighbour in %s', (before, after) => {
  expect(createRebase('/data', '/new')?.(before)).toBe(after ?? before);
});

test.each([
  ['', '/b'],
  ['/', '/b'],
  ['/a', ''],
  ['/a/', '/a'],
])('"%s" to "%s" is no move', (from, to) => {
  expect(createRebase(from, to)).toBeUndefined();
});

test('a second pass changes nothing, however the roots nest', () => {
  const deeper = (paths: string[]) => paths.flatMap((path) => ['a', 'ab', 'b'].map((name) => `${path}/${name}`));
  const upTo = (depth: number): string[] => (depth === 0 ? [] : deeper(['', ...upTo(depth - 1)]));
  const text = JSON.stringify(upTo(5));
  const unstable = upTo(3).flatMap((from) =>
    upTo(3).flatMap((to) => {
      const rebase = createRebase(from, to);
      return rebase && rebase(rebase(text)) !== rebase(text) ? [[from, to]] : [];
    }),
  );
  expect(unstable).toEqual([]);
});
