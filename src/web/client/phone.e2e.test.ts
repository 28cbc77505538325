import { expect, test } from 'vitest';
import { answered, onDisk } from '../../../test/at-desk.ts';
import { setDesk } from '../../../test/desk.ts';
import { openTab, startWeb } from '../../../test/web.ts';
import { createWorld } from '../../../test/world.ts';

const PHONE = { viewport: { width: 360, height: 640 }, hasTouch: true, isMobile: true };

test('on a phone everything in the top bar can be touched, each chat has the width of the screen, and agents can be stopped', async () => {
  const ids = ['a', 'b', 'c', 'd'];
  const world = setDesk(createWorld(), { uno: ids }, ids.map(answered));
  const web = await startWeb({ world });
  const page = await openTab(web.browser, web.origin, PHONE);
  const reached = () =>
    page.evaluate(() =>
      [...document.querySelectorAll('.topbar button, #web-tools-open')]
        .filter((button) => button.checkVisibility())
        .map((button) => {
          const { left, top, right, bottom } = button.getBoundingClientRect();
          const edges = [
            [left + 2, (top + bottom) / 2],
            [right - 2, (top + bottom) / 2],
            [(left + right) / 2, top + 2],
            [(left + right) / 2, bottom - 2],
          ] as const;
          return edges.every(([x, y]) => button.contains(document.elementFromPoint(x, y)));
        }),
    );
  await expect.poll(reached).toEqual(Array(9).fill(true));

  const last = page.locator('.panel', { hasText: 'respuesta d' });
  await page.tap('#historyBtn');
  await page.locator('#historyItems').getByText('Chat d').tap();
  const place = async () => {
    const { x = 0, width = 0 } = (await last.boundingBox()) ?? {};
    return { isInView: x >= 0 && x + width <= 360, isWide: width > 300 };
  };
  await expect.poll(place).toEqual({ isInView: true, isWide: true });
  world.claude.script([{ do: 'gate', name: 'work' }]);
  await last.locator('textarea').tap();
  await page.keyboard.type('Sigue');
  await last.locator('.sendBtn').tap();
  await expect.poll(() => world.claude.runs('turn').at(-1)?.waitingAt).toBe('work');
  await page.tap('#web-tools-open');
  await page.getByRole('button', { name: 'Detener todo' }).tap();
  await expect.poll(() => page.locator('#web-notice').textContent()).toBe('Agentes detenidos.');
  expect(onDisk(world, 'd')).toContain('Sigue');
});
