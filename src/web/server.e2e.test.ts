// What a server finds that has had a bad night.
import { mkdirSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { answered, onDisk, panelAt } from '../../test/at-desk.ts';
import { setDesk } from '../../test/desk.ts';
import { recover, startWeb } from '../../test/web.ts';
import { createWorld } from '../../test/world.ts';
import { lineOfChange } from '../base/main/storage-log.ts';

test('with damaged files, in a home behind a link, it starts, asks once and goes on', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  const home = join(world.folder, 'link');
  symlinkSync(world.home, home);
  const config = join(home, '.config');
  writeFileSync(join(world.profile, 'zuv-root'), join(home, 'Documents/Telvano'));
  const folder = join(world.profile, 'web');
  const damaged = {
    'sessions/sessions.json': '{"a":',
    'journal/commands.jsonl': '{"key":"a',
    'durable-state.json': '{',
    'durable-state.log': lineOfChange(['zuvWebDrafts', '{"conv:a":']),
  };
  for (const [name, text] of Object.entries(damaged)) {
    mkdirSync(join(folder, name, '..'), { recursive: true, mode: 0o700 });
    writeFileSync(join(folder, name), text);
  }
  const web = await startWeb({
    world,
    env: { HOME: home, XDG_CONFIG_HOME: config, ZUV_WEB_USER_DATA: join(config, 'ZUV') },
  });
  const page = await web.open();
  const tools = page.locator('#web-tools');
  await expect.poll(() => tools.innerText()).toContain('Una acción quedó sin confirmación');
  await recover(web, page);
  await panelAt(page, 0).locator('textarea').click();
  await page.keyboard.type('sigue');
  await page.getByText('Los mensajes a medio escribir estaban dañados').waitFor();
  await page.keyboard.press('Enter');
  await expect.poll(() => onDisk(world, 'a')?.at(-1)).toBe('Done.');
  expect(await tools.isVisible()).toBe(false);
  const kept = readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((name) => /damaged|torn/.test(name));
  expect(kept).toHaveLength(3);
});

test('on a disk without any room it starts, shows all there is, and takes words again once there is some', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  const web = await startWeb({
    world,
    before: () => {
      const fs = process.getBuiltinModule('fs');
      const check = () => {
        if (fs.existsSync(`${process.env.HOME}/full`)) throw Object.assign(new Error('no space'), { code: 'ENOSPC' });
      };
      const { writeFileSync: write, promises } = fs;
      const { open } = promises;
      fs.writeFileSync = (...args) => {
        check();
        return write(...args);
      };
      promises.open = async (path, flags, mode) => {
        if (flags && flags !== 'r') check();
        return open(path, flags, mode);
      };
    },
  });
  const page = await web.open();
  await web.server.kill();
  const full = join(world.home, 'full');
  writeFileSync(full, '');
  await web.restart();
  await recover(web, page);
  await expect.poll(() => panelAt(page, 0).innerText()).toContain('respuesta a');
  await panelAt(page, 0).locator('textarea').click();
  await page.keyboard.type('sigue');
  await expect.poll(() => page.locator('#web-notice').innerText()).toContain('no puede escribir en su disco');
  rmSync(full);
  await recover(web, page);
  await panelAt(page, 0).locator('textarea').press('Enter');
  await expect.poll(() => onDisk(world, 'a')).toEqual(['pregunta a', 'respuesta a', 'sigue', 'Done.']);
});
