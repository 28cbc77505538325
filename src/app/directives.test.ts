import { expect, test } from 'vitest';
import { answered } from '../../test/at-desk.ts';
import { setDesk } from '../../test/desk.ts';
import { startHeadless } from '../../test/headless.ts';
import { createWorld } from '../../test/world.ts';
import { directives } from './page/directives.ts';

test('whatever an agent may order, it may quote in a code block: nothing acts, and all of it is shown', async () => {
  const world = setDesk(createWorld(), { uno: ['a'] }, [answered('a')]);
  const { openChat, context } = await startHeadless(world);
  const { write, texts, host } = await openChat('a');
  const payload = btoa('{"name":"x","data":"x","text":"x","title":"x","target":1,"message":"x"}');
  const names = directives.flatMap((row) => row.names);
  const orders = names.flatMap((name) => [`@@ZUV:${name}:${payload}@@`, `@@ZUV:${name}@@`]);
  const reply = ['Así se escriben:', '```', ...orders, '```', 'Fin.'].join('\n');
  world.claude.script([{ do: 'say', text: reply }]);

  await write('¿Qué órdenes hay?');
  await expect.poll(() => texts().at(-1)).toBe(reply);
  expect(names.length).toBeGreaterThan(10);
  expect(host.history().at(-1)?.appActions).toBeUndefined();
  expect(context.stores.vault.vaultSurface()).toEqual([]);
});
