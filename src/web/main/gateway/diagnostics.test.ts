/*
 * Runs a gateway on a folder that was prepared before it started, and sends it inputs from one
 * tab. The flag is read once, at the start, so a test has to place it in the preparation. What the
 * diagnostics did is then seen in two places: the `Server-Timing` header of an answer, and the
 * rows in the output file. Time passes only as the tests move the clock, which makes the numbers
 * exact.
 */
import { chmodSync, existsSync, linkSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startGateway } from '../../../../test/web-gateway.ts';
import { MINUTE } from '../../../base/durations.ts';

const START = Date.UTC(2026, 0, 1);
const OUTPUT = 'stage-diagnostics.ndjson';

/**
 * `spoil` runs after a valid flag is in place, so a case can break a single condition and leave
 * the others met.
 */
const ask =
  (flag: object, spoil: (file: string, directory: string) => void = () => {}) =>
  (directory: string) => {
    const file = join(directory, 'stage-diagnostics.json');
    writeFileSync(file, JSON.stringify(flag), { mode: 0o600 });
    spoil(file, directory);
  };

const fresh = { version: 1, expiresAt: START + 5 * MINUTE };

async function actWith(prepare?: (directory: string) => void) {
  const parts = await startGateway(prepare);
  const tab = await parts.openTab();
  await tab.control();
  // The last row ends in a line break too, and the empty piece behind it is no JSON.
  const rows = (): number[][] =>
    readFileSync(join(parts.directory, OUTPUT), 'utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  return { ...parts, tab, rows };
}

test.each<[string, ((directory: string) => void) | undefined]>([
  ['nothing', undefined],
  ['an old file', ask({ version: 1, expiresAt: START - 1 })],
  ['one for too long', ask({ version: 1, expiresAt: START + 11 * MINUTE })],
  ['one with more in it', ask({ ...fresh, more: 1 })],
  ['one that is too large', ask({ version: 1, expiresAt: `${' '.repeat(300)}` })],
  ['one that others may read', ask(fresh, (file) => chmodSync(file, 0o644))],
  ['one with a second name', ask(fresh, (file) => linkSync(file, `${file}-2`))],
  [
    'a link',
    ask(fresh, (file) => {
      // The target stays a private file with one name, so only the link itself can be the reason
      // for the refusal.
      renameSync(file, `${file}-2`);
      symlinkSync(`${file}-2`, file);
    }),
  ],
])('%s asks for no diagnostics', async (_, prepare) => {
  const { tab, directory } = await actWith(prepare);
  expect((await tab.act()).headers['server-timing']).toBeUndefined();
  expect(existsSync(join(directory, OUTPUT))).toBe(false);
});

test('an older output stays as it is', async () => {
  // The output is opened with `wx`, which fails when the name exists; then nothing is measured at
  // all, even with a fresh flag.
  const { tab, directory } = await actWith(
    ask(fresh, (_, folder) => writeFileSync(join(folder, OUTPUT), 'for somebody who has yet to read it')),
  );
  expect((await tab.act()).headers['server-timing']).toBeUndefined();
  expect(readFileSync(join(directory, OUTPUT), 'utf8')).toMatch(/^for somebody/);
});

test('each input and each look at the page tells its stages', async () => {
  const { tab, host, clock, rows, watch } = await actWith(ask(fresh));
  host.validateTarget.mockImplementation(() => clock.advance(2));
  host.save.mockImplementation(async () => {
    await clock.advance(3);
    return {};
  });
  const command = tab.commandOf();
  const stages = (text: unknown) => String(text).replaceAll('zuv_', '').replaceAll(';dur=', ' ');
  const first = await tab.act(command);
  expect(stages(first.headers['server-timing'])).toBe(
    'body 0.000, prevalidate 0.000, validate 2.000, dispatch 3.000, journal 5.000, ready 5.000',
  );
  // The same command again does not reach the mocks, so no time passes. Stages left at -1 are
  // missing from the header.
  expect(stages((await tab.act(command)).headers['server-timing'])).toBe('body 0.000, journal 0.000, ready 0.000');
  host.validateTarget.mockRejectedValueOnce(new Error('stale node'));
  expect((await tab.act()).headers['server-timing']).toContain('zuv_validate');
  expect((await tab.post('/command', { command: {} })).headers['server-timing']).toBeUndefined();
  // Rows are written behind the answers, hence the poll. The second starts at 5 because the first
  // took 2 + 3 ms; the third has validate 0, for a stage that ran and failed, but dispatch -1.
  await expect.poll(rows).toEqual([
    [1, 1, 0, 200, 0, 0, 2, 3, 5, 5],
    [1, 2, 5, 200, 0, -1, -1, -1, 0, 0],
    [1, 3, 5, 409, 0, 0, 0, -1, 0, 0],
  ]);

  const line = watch(tab.cookie, 'identity');
  await expect.poll(() => line.states().length).toBe(1);
  await expect.poll(() => rows().at(-1)?.slice(0, 2)).toEqual([2, 5]);
  // Skips the first six numbers, kind to encode, and later the count.
  const [, , , , , , length = 0, bytes, , clients, events] = rows().at(-1) ?? [];
  expect([length > 100, bytes, clients, events]).toEqual([true, length, 1, 1]);
});

test('they end with their time', async () => {
  const { tab, clock } = await actWith(ask(fresh));
  expect((await tab.act()).headers['server-timing']).toBeDefined();
  await clock.advance(5 * MINUTE);
  // Control lapses on the clock that has just moved, so the tab claims it again; otherwise a
  // refused input could pass for ended measuring.
  await tab.control();
  const { status, headers } = await tab.act();
  expect([status, headers['server-timing']]).toEqual([200, undefined]);
});
