import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';

const SLEEPS = 'Todos los agentes libres — durmiendo el Mac…';

test('the computer sleeps once, when for a while nothing has worked or waited', async () => {
  let isLooping = false;
  const { runner, clock, chat, write, asked, toasts, sent } = openRunner({ isLoopRunning: () => isLooping });
  const talk = chat();
  const { panel } = talk;
  runner.watches.start();
  await clock.advance(60_000);
  runner.watches.sleepWhenIdle();
  expect(toasts).toEqual(['Dormiré el Mac cuando todos los agentes terminen']);

  /** Each comes when the computer would sleep at the next look. */
  const almost = () => clock.advance(15_000);
  await almost();
  await write(talk, 'Pinta');
  await clock.advance(60_000);
  // It is tried again later.
  await asked[0]?.fail('Overloaded', { authRequired: true });
  await clock.advance(150_000);
  await asked[1]?.answer('Hecho');
  await almost();
  isLooping = true;
  await clock.advance(60_000);
  isLooping = false;
  await almost();
  panel.queue = [{ msg: { role: 'user', content: 'Barre', text: 'Barre', ts: 1 } }];
  await clock.advance(60_000);
  panel.queue = [];
  await almost();
  expect(toasts.length).toBe(1);

  await clock.advance(5000);
  await clock.advance(60_000);
  expect(toasts.slice(1)).toEqual([SLEEPS]);
  expect(sent.filter(([call]) => call === 'systemSleep')).toEqual([['systemSleep']]);
});
