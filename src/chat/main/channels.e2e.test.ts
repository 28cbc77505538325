import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, test } from 'vitest';
import { startApp } from '../../../test/app.ts';
import type { Api } from '../../bridge/api.ts';

declare const api: Api;

test('a JPEG goes through the real clipboard and comes back as an attached PNG', async () => {
  const { page, world } = await startApp();
  const [photo, fake] = [join(world.home, 'mi foto.jpg'), join(world.home, 'fake.png')];
  writeFileSync(photo, await page.screenshot({ type: 'jpeg', clip: { x: 0, y: 0, width: 30, height: 20 } }));
  writeFileSync(fake, 'no picture');

  const copy = (path: string) => page.evaluate((path) => api.clipWriteImage(path), path);
  for (const path of ['', `${photo}x`]) expect(await copy(path)).toEqual({ ok: false, error: 'not found' });
  for (const path of [fake, world.home]) expect(await copy(path)).toEqual({ ok: false, error: 'not an image' });
  expect(await copy(pathToFileURL(photo).href)).toEqual({ ok: true });

  const saved = await page.evaluate(async () => {
    const image = await api.readClipboardImage();
    const answer = image.ok ? await api.saveAttachment('a.png', image.data) : image;
    return answer.ok ? answer.path : '';
  });
  const png = readFileSync(saved);
  expect([png.toString('latin1', 1, 4), png.readUInt32BE(16)]).toEqual(['PNG', 30]);

  const afterText = await page.evaluate(async () => {
    await api.clipWrite('hola');
    return [await api.clipRead(), await api.readClipboardImage(), await api.clipFiles()];
  });
  expect(afterText).toEqual(['hola', { ok: false }, []]);
});
