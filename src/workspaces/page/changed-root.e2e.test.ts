// "Cambiar carpeta de Telvano…" and the way back, under the whole application.
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type Launch, startApp } from '../../../test/app.ts';
import { answered, panelAt, written } from '../../../test/at-desk.ts';
import { boardOf, cardOf, places, putBoard } from '../../../test/board-file.ts';
import { setDesk } from '../../../test/desk.ts';
import { createWorld } from '../../../test/world.ts';

const DRAFT = 'palabras sin enviar';

// The draft and the card `k1` mark the first data root: neither may be lost on the way there and
// back, and the card must not turn up in the other one.
test('an empty folder begins with nothing of the other data root, which is found again as it was', async () => {
  const world = setDesk(createWorld(), { uno: ['a'], dos: [] }, [answered('a')]);
  putBoard(world, boardOf({ waiting: [cardOf('k1')] }));
  const empty = join(world.home, 'Otra');
  mkdirSync(empty);

  // The answer to the dialog has to be ready before the menu opens it. The change ends the running
  // application, so whoever calls this must go on with the page returned here and not with the old
  // one.
  async function changeTo(running: Pick<Launch, 'control' | 'exitCode' | 'relaunched'>, folder: string) {
    await running.control.answerNextDialog(folder);
    await running.control.choose('Telvano', 'Cambiar carpeta de Telvano…');
    expect(await running.exitCode).toBe(0);
    const next = await running.relaunched();
    return { ...next, page: await next.openPage() };
  }
  const seen = async (page: Page) => {
    const spaces = await page.evaluate(() => window.zuv.workspaceState.WORKSPACES.map(({ name }) => name));
    await page.click('#tbKanban');
    return [spaces, await places(page)];
  };

  const first = await startApp({ world });
  await panelAt(first.page, 0).locator('textarea').fill(DRAFT);
  // The draft has to be written before the change ends this run, or there would be nothing to find
  // again.
  await written(first.page);
  const before = await seen(first.page);
  expect(before).toEqual([['uno', 'dos'], expect.stringContaining('k1')]);

  const other = await changeTo(first, empty);
  await other.page.waitForSelector('.panel');
  expect(await seen(other.page)).toEqual([['Workspace 1'], expect.not.stringContaining('k1')]);
  await other.kill();

  const back = await changeTo(await startApp({ world }), world.root);
  // Polled, as the draft may come into the field only after the page has opened. It is read before
  // `seen` clicks over to the board.
  await expect.poll(() => panelAt(back.page, 0).locator('textarea').inputValue()).toBe(DRAFT);
  expect(await seen(back.page)).toEqual(before);
});
