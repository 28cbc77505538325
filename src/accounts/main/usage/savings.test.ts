/*
 * Checks the token totals against real files, with file operations that can be made to fail.
 * `setUp` places a store in the root before `createSavings` first looks, because a folder's totals
 * are read once and then kept in memory.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testContext } from '../../../../test/context.ts';
import { systemError, watchedFs } from '../../../../test/faults.ts';
import { useRoot } from '../../../../test/profile.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import { createSavings } from './savings.ts';

const TOTALS = '{"version":2,"wouldTokens":1000,"sentTokens":400}';
const fileIn = (root: string) => join(root, '.zuv', 'token-savings.json');
const storedIn = (root: string) => JSON.parse(readFileSync(fileIn(root), 'utf8'));

function setUp(stored?: string, refuses = (_operation: string) => false) {
  const fs = watchedFs(({ name }) => {
    if (refuses(name)) throw systemError('EIO');
  });
  const context = testContext({ services: { fs } });
  useRoot(context);
  const { root } = context.world;
  if (stored !== undefined) writeFileSync(fileIn(root), stored);
  return { context, root, savings: createSavings(context) };
}

test.each([
  [0, 0, 0],
  [1000, 0, 99],
  [1000, 655, 35],
  [1000, 2000, 0],
])('of %i tokens %i were sent: %i percent saved', (wouldTokens, sentTokens, pct) => {
  const { context, savings } = setUp();
  // A negative count and NaN both add 0, so each call adds just one of the two figures. A new
  // store then reads them from the file. Nothing sent would be 100 percent but stops at 99, 34.5
  // rounds to 35, and sending more than the whole gives 0.
  savings.add(wouldTokens, -5);
  savings.add(Number.NaN, sentTokens);
  expect(createSavings(context).figure()).toEqual({ pct, wouldTokens, sentTokens });
});

// The first 2 in TOTALS is its version, so this makes a store of version 1.
test.each([TOTALS.replace('2', '1'), '{"wouldTokens":1000}', ''])(
  'the store "%s" starts again from nothing',
  (stored) => {
    const { savings, root } = setUp(stored);
    expect(savings.figure()).toEqual({ pct: 0, wouldTokens: 0, sentTokens: 0 });
    expect(storedIn(root)).toEqual({ version: 2, wouldTokens: 0, sentTokens: 0 });
  },
);

// Without its closing brace the store does not parse. The empty name matches no operation, so
// nothing is refused in that case.
test.each([
  ['is damaged', TOTALS.slice(0, -1), ''],
  ['fails to open', TOTALS, 'open'],
])('a store that %s is not written over', (_case, stored, refused) => {
  const { savings, root } = setUp(stored, (operation) => operation === refused);
  savings.add(10, 1);
  expect(savings.figure()).toEqual({ pct: 0 });
  expect(readFileSync(fileIn(root), 'utf8')).toBe(stored);
});

test('a root that is away is not made again, and its totals go on when it is back', () => {
  const { savings, root } = setUp(TOTALS);
  // In the first round the store is not yet loaded, so what is added while the root is away is
  // lost: 1000 + 100. In the second the totals are in memory and count both: 1100 + 200.
  for (const wouldTokens of [1100, 1300]) {
    renameSync(root, `${root}-away`);
    savings.add(100, 0);
    expect(existsSync(root)).toBe(false);
    renameSync(`${root}-away`, root);
    savings.add(100, 0);
    expect(storedIn(root).wouldTokens).toBe(wouldTokens);
  }
});

test("totals counted in the profile before there was a root do not replace the root's", () => {
  const { savings, root, context } = setUp(TOTALS);
  // Without a root the totals go to the profile's folder, which starts from 0 and keeps its 10,
  // while the root goes from 1000 to 1010.
  dataRoot.zuvRootPath = null;
  savings.add(10, 1);
  useRoot(context);
  savings.add(10, 1);
  expect([storedIn(context.profile).wouldTokens, storedIn(root).wouldTokens]).toEqual([10, 1010]);
});
