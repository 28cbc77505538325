/*
 * Checks the search for import circles on small sources held in memory, so no file is read.
 */
import { expect, test } from 'vitest';
import { circlesIn } from './circles.ts';

/**
 * The key "a" becomes "src/a.ts", which is what './a.ts' resolves to from a neighbour.
 */
const circlesOf = (files: Record<string, string>) =>
  circlesIn(new Map(Object.entries(files).map(([name, source]) => [`src/${name}.ts`, source])));

test('an index ties all files together whose names it passes on', () => {
  // Here a and index reach each other. b imports nothing and c is imported by nobody, so both stay
  // out.
  expect(
    circlesOf({
      index: "export { open as show } from './a.ts';\nexport * from './b.ts';",
      a: "import { b } from './index.ts';\nexport function open() { b(); }",
      b: 'export const b = 1;',
      c: "import { b } from './index.ts';\nexport const c = b;",
    }),
  ).toEqual([['src/a.ts', 'src/index.ts']]);
});

test('a type ties no files together, unless a whole import is kept for it', () => {
  const a = "import { type B, b } from './b.ts';\nexport interface A { b: B }\nexport const a = b;";
  const circlesWith = (b: string) => circlesOf({ a, b: `${b}\nexport const b = 1;` });
  expect(circlesWith("import type {\n  A,\n} from './a.ts';\nexport type { A as Other } from './a.ts';")).toEqual([]);
  expect(circlesWith("import { type A } from './a.ts';")).toEqual([['src/a.ts', 'src/b.ts']]);
});
