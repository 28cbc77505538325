import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type Instance, launchApp, startApp } from '../../test/app.ts';
import type { MainStep } from '../../test/driver/process.ts';
import { errorLog } from '../../test/profile.ts';

const inPage = (app: Instance, expression: string) =>
  app.main(
    ({ context }, source) =>
      void context
        .mainWin()
        ?.evaluate(source)
        .catch(() => {}),
    expression,
  );

const reloads = (app: Instance) => errorLog(app.world).filter((line) => line.startsWith('renderer recovery'));

const impatient: MainStep<unknown> = ({ waits }) => {
  Object.assign(waits.app, { beforeProbe: 1_500, probeAnswer: 700, afterProcessLoss: 50 });
  Object.assign(waits.shell, { heartbeat: 200, unresponsive: 1_000 });
};

/** Gives a page that works more time: on a busy machine it may be slow. */
const patient: MainStep<unknown> = ({ waits }) => {
  Object.assign(waits.app, { beforeProbe: 600_000, probeAnswer: 60_000 });
};

test('a crashing page comes back three times with its storage; then the user is asked, and a second launch heals it', async () => {
  const app = await startApp({
    signedIn: true,
    before: ({ waits }) => Object.assign(waits.app, { afterProcessLoss: 50 }),
  });
  await app.page.evaluate(() => localStorage.setItem('draft', 'unsent words'));
  await app.control.answerNextDialog(null);
  for (const round of [1, 2, 3, 4]) {
    await app.openPage();
    await app.main(({ context }) => context.mainWin()?.crash());
    await expect.poll(() => reloads(app)).toHaveLength(round);
  }
  expect(reloads(app).map((line) => line.split(':')[0])).toEqual([
    ...Array(3).fill('renderer recovery reload'),
    'renderer recovery GIVING UP (3 reloads in 10 min)',
  ]);

  expect((await app.control.dialogs()).at(-1)).toMatchObject({ buttons: ['Volver a abrirla', 'Ahora no'] });

  expect(await (await launchApp({ world: app.world })).exitCode).toBe(0);
  const page = await app.openPage();
  expect(await page.evaluate(() => localStorage.getItem('draft'))).toBe('unsent words');
  expect(await page.locator('#chat').isVisible()).toBe(true);
});

test.each([
  ['hangs', 'for (;;);', 'did not answer the UI probe twice'],
  ['stays blank', "document.body.style.display = 'none'", 'the UI never appeared'],
])('a page that %s comes back by itself', async (_name, script, reason) => {
  const app = await launchApp({ before: impatient });
  await app.main(async ({ context }, source) => {
    while (!context.mainWin()) await new Promise((resolve) => setTimeout(resolve));
    let isFirstLoad = true;
    context.mainWin()?.on('load-finished', () => {
      if (isFirstLoad)
        context
          .mainWin()
          ?.evaluate(source)
          .catch(() => {});
      isFirstLoad = false;
    });
  }, script);
  await expect.poll(() => reloads(app)).toEqual([expect.stringContaining(reason)]);
  await app.main(patient);
  await (await app.openPage()).locator('#oauthBtn').waitFor();
  expect(errorLog(app.world).join()).not.toContain('render-process-gone');
});

test('a page that hangs long after its load comes back too', async () => {
  const app = await launchApp({ before: impatient });
  await app.main(patient);
  await app.openPage();
  await app.main(({ waits }) => Object.assign(waits.app, { probeAnswer: 700 }));
  await inPage(app, 'for (;;);');
  await expect.poll(() => reloads(app)).toEqual([expect.stringContaining('did not answer the UI probe twice')]);
  await app.main(patient);
  await (await app.openPage()).locator('#oauthBtn').waitFor();
});

test('an uncaught error relaunches once, and not again within the minute', async () => {
  const throwLater: MainStep<unknown> = () =>
    void setTimeout(() => {
      throw new Error('out of the blue');
    }, 20);
  const first = await startApp();
  await first.main(throwLater);
  expect(await first.exitCode).toBe(1);

  const second = await first.relaunched();
  await second.openPage();
  const relaunchAsked = join(first.world.folder, 'relaunch-asked');
  await second.main(({ context }, file) => {
    context.shell.lifecycle.relaunch = () => context.services.fs.writeFileSync(file, '');
  }, relaunchAsked);
  await second.main(throwLater);
  await second.gone;
  expect(errorLog(first.world)).toEqual(Array(2).fill('uncaughtException Error: out of the blue'));
  expect(existsSync(relaunchAsked)).toBe(false);
});
