import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import { HOUR, MINUTE } from '../../../base/durations.ts';

test('a task that was left just before the computer slept for a night goes on in the morning', async () => {
  const { runner, clock, chat, asked } = openRunner();
  runner.watches.start();
  const left = clock.now();
  const { panel } = chat([{ role: 'user', content: 'Pinta', ts: left }]);
  panel._lastActivity = left;
  clock.setNow(left + 9 * HOUR);
  await clock.advance(3 * MINUTE);
  expect(asked).toHaveLength(1);
});

test('a task that waits for a limit to lift waits no longer when the clock was set back by a day', async () => {
  const { runner, clock, chat, asked, write } = openRunner();
  for (const part of [runner.limits, runner.watches]) part.start();
  await write(chat(), 'Pinta');
  await asked[0]?.fail("You've hit your token limit — resets in 5 min");
  clock.setNow(clock.now() - 24 * HOUR);
  await clock.advance(7 * MINUTE);
  expect(asked).toHaveLength(2);
});
