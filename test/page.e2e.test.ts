/*
 * Checks two promises of the page bench in a real browser: each page starts with empty storage,
 * and errors inside it are collected for the test.
 */
import { afterAll, expect, test } from 'vitest';
import { startPageBench } from './page.ts';
import { takeFaults } from './told-faults.ts';

const bench = await startPageBench<{ ui: object }>(['ui']);

afterAll(() => bench.close());

test('a page that writes until its end leaves nothing to the next one', async () => {
  for (let round = 0; round < 6; round++) {
    const { page } = await bench.open();
    expect(await page.evaluate(() => ({ ...localStorage }))).toEqual({});
    await page.evaluate(() => {
      // Each run blocks the page for 20 ms right after its write, so the next round's `open`
      // closes a page that is still busy writing.
      setInterval(() => {
        localStorage.setItem('draft', 'words');
        for (const end = Date.now() + 20; Date.now() < end; );
      });
    });
  }
});

test('a fault in the page reaches the test', async () => {
  const { page } = await bench.open();
  await page.evaluate(() => {
    try {
      Reflect.get(window, 'missing').field();
    } catch (fault) {
      reportError(fault);
    }
  });
  await expect.poll(takeFaults).toMatchObject([{ name: 'TypeError' }]);
});
