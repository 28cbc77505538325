import { expect, it } from 'vitest';
import { startClaudeDriver } from '../../../../test/claude-driver.ts';
import type { Environment } from '../../../base/main/services.ts';

const CEILING = 'CLAUDE_CODE_PRINT_BG_WAIT_CEILING_MS';
const SWITCH = { CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1' };

it.each<[string, boolean, Environment, Environment]>([
  ['elsewhere', false, {}, { ...SWITCH, BASH_DEFAULT_TIMEOUT_MS: '600000', BASH_MAX_TIMEOUT_MS: '7200000' }],
  [
    "elsewhere, on the user's limit",
    false,
    { BASH_MAX_TIMEOUT_MS: '5000' },
    { ...SWITCH, BASH_MAX_TIMEOUT_MS: '5000' },
  ],
  ['on the local platform', true, {}, {}],
])('an agent may leave work in the background only where it is followed: %s', async (_, ZUV_LOCAL, own, expected) => {
  const t = await startClaudeDriver({ modes: { ZUV_LOCAL } });
  t.ports.signIn.claudeRunEnv = () => ({ env: { PATH: t.world.env.PATH, [CEILING]: '5000', ...own } }) as never;
  await t.run('reply').result;
  const { args, env } = t.lastRun();
  const isOfCommands = ([name]: [string, unknown]) => /^BASH_|_BACKGROUND_|_BG_/.test(name);
  expect(Object.fromEntries(Object.entries(env).filter(isOfCommands))).toEqual({ ...expected, [CEILING]: '0' });
  expect(args.join().includes('Monitor,ScheduleWakeup,CronCreate')).toBe(!ZUV_LOCAL);
});
