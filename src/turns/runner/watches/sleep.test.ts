import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import type { Api } from '../../../bridge/api.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';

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

type Opened = ReturnType<typeof openRunner>;

test.each<[what: string, rest: (opened: Opened, talk: ReturnType<Opened['chat']>) => unknown]>([
  [
    'a long task waits for its next push',
    ({ runner }, { host }) => {
      host.setPlan({ ...PLAN_LARGO.nuevo({ titulo: 'Fichas' }), sinAvance: 2, sinAccion: 2 });
      runner.outcome.continuaTareaLarga(host, true);
    },
  ],
  [
    'the program of a task is brought up to date',
    async ({ write, asked }, talk) => {
      await write(talk, 'Pinta');
      await asked[0]?.fail('Claude Code 2.1.0 does not support this model; version 2.2.0 or newer is required');
    },
  ],
])('it stays awake while %s', async (_what, rest) => {
  const cliUpdate = () => new Promise(() => {});
  const opened = openRunner({ outcome: {}, api: { cliUpdate } as unknown as Api });
  const { runner, clock, chat, toasts } = opened;
  const talk = chat([
    { role: 'user', content: 'Haz fichas' },
    { role: 'assistant', content: 'Van 5' },
  ]);
  runner.watches.start();
  runner.watches.sleepWhenIdle();
  await rest(opened, talk);
  await clock.advance(40_000);
  expect([talk.panel.busy, toasts]).toEqual([false, ['Dormiré el Mac cuando todos los agentes terminen']]);
});
