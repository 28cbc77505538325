import { expect, it } from 'vitest';
import { startClaudeDriver } from '../../../../test/claude-driver.ts';

it.each([
  ['elsewhere', false, { CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1', BASH_DEFAULT_TIMEOUT_MS: '600000' }],
  ['on the local platform', true, {}],
])('an agent may leave work in the background only where it is followed: %s', async (_where, ZUV_LOCAL, expected) => {
  const t = await startClaudeDriver({ modes: { ZUV_LOCAL } });
  t.ports.signIn.codexEnv = () => ({ PATH: t.world.env.PATH, BASH_MAX_TIMEOUT_MS: '5000' }) as never;
  await t.run('reply').result;
  const { args, env } = t.lastRun();
  const { CLAUDE_CODE_DISABLE_BACKGROUND_TASKS, BASH_DEFAULT_TIMEOUT_MS, BASH_MAX_TIMEOUT_MS } = env;
  expect({ CLAUDE_CODE_DISABLE_BACKGROUND_TASKS, BASH_DEFAULT_TIMEOUT_MS }).toEqual(expected);
  expect(BASH_MAX_TIMEOUT_MS).toBe('5000');
  expect(args.includes('Monitor,ScheduleWakeup,CronCreate')).toBe(!ZUV_LOCAL);
});
