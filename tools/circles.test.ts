import { expect, test } from 'vitest';
import { circlesIn } from './circles.ts';

const circlesOf = (files: Record<string, string>) =>
  circlesIn(new Map(Object.entries(files).map(([name, source]) => [`src/${name}.ts`, source])));

test('a circle is seen behind index files, under other names and in whole modules', () => {
  expect(
    circlesOf({
      index: "export { open as show } from './a.ts';\nexport * from './b.ts';",
      a: "import { b } from './index.ts';\nexport function open() { b(); }",
      b: "import * as all from './index.ts';\nexport const b = () => all.show();",
      c: "import { b } from './index.ts';\nexport const c = b;",
    }),
  ).toEqual([['src/a.ts', 'src/b.ts']]);
});

test('a type ties no files together, nor does a neighbour behind the same index', () => {
  expect(
    circlesOf({
      index: "export * from './a.ts';\nexport * from './b.ts';",
      a: "import { type B, b } from './b.ts';\nexport interface A { b: B }\nexport const a = b;",
      b: "import type { A } from './a.ts';\nimport { type A as Other, d } from './d.ts';\nexport const b = d;",
      d: "import { type B } from './b.ts';\nexport const d = 1;",
    }),
  ).toEqual([]);
});
