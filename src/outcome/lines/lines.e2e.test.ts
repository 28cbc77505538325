import { expect, test } from 'vitest';
import { atDesk, onDisk, panelAt, write } from '../../../test/at-desk.ts';

test('what a turn has done waits for a look, or for the next task, and stays as it was left', async () => {
  const { world, page } = await atDesk({ uno: ['a'] });
  const lines = () =>
    panelAt(page, 0)
      .locator('.app-action')
      .evaluateAll((all) => all.map((line) => `${line.ariaChecked === 'true' ? '✓' : '□'} ${line.textContent}`));
  world.claude.script([{ do: 'say', text: 'Son las tres.' }]);
  world.claude.script([{ do: 'say', text: 'Pintada.\n@@ZUV:summary:Puerta pintada de rojo@@' }]);
  world.claude.script([{ do: 'say', text: 'Barnizada.\n@@ZUV:summary:Mesa barnizada@@' }]);

  await write(page, 0, '¿Qué hora es?');
  await expect.poll(lines).toEqual(['□ Respuesta: ¿Qué hora es?']);
  for (const mark of '✓□') {
    await page.getByRole('checkbox').click();
    await expect.poll(lines).toEqual([`${mark} Respuesta: ¿Qué hora es?`]);
  }
  // What is written while a turn still ends would only queue, and accept nothing.
  const rest = () =>
    page.waitForFunction(() => window.zuv.chatState.panels.every(({ busy, _finalizing }) => !busy && !_finalizing));
  await rest();
  await write(page, 0, 'Pinta la puerta');
  await expect.poll(lines).toEqual(['✓ Respuesta: ¿Qué hora es?', '□ Puerta pintada de rojo']);
  await rest();
  await write(page, 0, 'Barniza la mesa');
  const left = ['✓ Respuesta: ¿Qué hora es?', '✓ Puerta pintada de rojo', '□ Mesa barnizada'];
  await expect.poll(lines).toEqual(left);

  await expect.poll(() => onDisk(world, 'a')?.at(-1)).toBe('Barnizada.');
  await page.reload();
  await expect.poll(lines).toEqual(left);
});
