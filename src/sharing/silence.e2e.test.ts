/*
 * Starts the app twice on one profile and one world. The first run meets a service that answers
 * and leaves a share behind, so the second has something to ask about when its requests are held.
 * In that second run a sync, a turn, a new share and the quit go on while requests hang. The polls
 * carry the proof: a step that waited for the service would run into their time limit.
 */
import { expect, test } from 'vitest';
import { startApp } from '../../test/app.ts';
import { answered, choose, onDisk, onScreen, write } from '../../test/at-desk.ts';
import { setDesk } from '../../test/desk.ts';
import { startShareService } from '../../test/share-service.ts';
import { createWorld } from '../../test/world.ts';

test('while the service answers nothing, the start, a turn, the dialogs and the end wait for none of it', async () => {
  const service = await startShareService();
  const ana = service.join('ana@example.org');
  service.join('eva@example.org');
  const world = setDesk(createWorld(), { uno: ['a', 'b'] }, [answered('a'), answered('b')]);
  const env = { ...ana.app.env, ZUV_TELEGRAM_BOT: 'https://telegram.example/bot' };
  const share = async ({ page }: Awaited<ReturnType<typeof startApp>>, at: number) => {
    await choose(page, at, 'Compartir agente/contexto');
    await page.keyboard.type('eva@example.org');
    await page.keyboard.press('Enter');
  };
  const first = await startApp({ ...ana.app, env, world });
  await expect.poll(async () => (await onScreen(first.page)).flat()).toHaveLength(4);
  await share(first, 0);
  await expect.poll(() => first.page.locator('.p-share').count()).toBe(1);
  await first.page.evaluate(() => window.api.tgSet({ enabled: true }));
  await first.kill();

  service.fail('held');
  const app = await startApp({ ...ana.app, env, world });
  const { page, main, exitCode } = app;
  await expect.poll(async () => (await onScreen(page)).flat()).toHaveLength(4);
  // `void` keeps the promise of the sync from `evaluate`, which would otherwise wait for it and
  // hang with the held request.
  await page.evaluate(() => void window.zuv.shareSyncNow());
  await expect.poll(() => service.requests.at(-1)?.route).toMatch(/share/);
  world.claude.script([{ do: 'say', text: 'Hecho' }]);
  await write(page, 0, 'Sigue');
  await expect.poll(async () => (await onScreen(page))[0]?.slice(2)).toEqual(['Sigue', 'Hecho']);
  await share(app, 1);
  await expect.poll(() => page.textContent('#shGo')).toBe('Compartiendo…');
  await page.keyboard.press('Escape');
  expect(await page.locator('#zuvShareModal').count()).toBe(0);

  let code: number | null | undefined;
  // The exit is noted on the side, so that the poll below limits the wait. `code` stays undefined
  // until the process has ended.
  void exitCode.then((ended) => {
    code = ended;
  });
  await main(({ context }) => void context.shell.lifecycle.quit());
  await expect.poll(() => code).toBe(0);
  // The first two messages of the chat were there before the start; the turn made during the
  // silence has to be on disk after them.
  expect(onDisk(world, 'a')?.slice(2)).toEqual(['Sigue', 'Hecho']);
});
