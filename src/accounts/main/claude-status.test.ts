import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { isRunning } from '../../../test/processes.ts';
import { claudeAuthInfo, claudeLogout } from './claude-status.ts';
import { loadCliPaths } from './cli-paths.ts';

const SIGNED_OUT = { loggedIn: false, email: '' };

async function setUp() {
  const context = testContext();
  await loadCliPaths(context);
  return { ...context, claude: context.world.claude, ask: () => claudeAuthInfo(context.services) };
}

test('follows the sign-in of the program, and signs it out', async () => {
  const { claude, ask, services } = await setUp();
  claude.signIn('ana@example.com');
  expect(await ask()).toEqual({ loggedIn: true, email: 'ana@example.com' });
  await claudeLogout(services);
  expect(await ask()).toEqual(SIGNED_OUT);
});

test.each([
  ['Logged in as ana@example.com', 0, { loggedIn: true, email: 'ana@example.com' }],
  ['Not logged in', 0, SIGNED_OUT],
  ['Segmentation fault', 139, SIGNED_OUT],
])('reads "%s" with exit code %i', async (text, code, status) => {
  const { claude, ask } = await setUp();
  claude.always(
    [
      { do: 'stdout', text },
      { do: 'exit', code },
    ],
    'status',
  );
  expect(await ask()).toEqual(status);
});

test('a program that hangs is ended, and like a missing one counts as signed out', async () => {
  const { claude, ask, clock } = await setUp();
  claude.signIn();
  claude.always('hang', 'status');
  const answer = ask();
  await expect.poll(() => claude.runs(), { timeout: 10_000 }).toHaveLength(1);
  await clock.advance(10_000);
  expect(await answer).toEqual(SIGNED_OUT);
  await expect.poll(() => claude.runs().filter(({ pid }) => isRunning(pid))).toEqual([]);

  rmSync(claude.path);
  expect(await ask()).toEqual(SIGNED_OUT);
});
