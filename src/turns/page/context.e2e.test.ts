import { expect, test } from 'vitest';
import { chatPages, FOLDER } from '../../../test/chat-page.ts';
import { canonicalProductText } from '../../ui/product-text.ts';
import type { TurnRequest } from '../records.ts';

const open = chatPages();

test('a request tells of the application first and of the rules last, and a reply can change those', async () => {
  const { page, api } = await open({ panels: ['a', 'b'], skills: [{ dir: 'notas', category: '', origin: 'propia' }] });
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  const input = page.locator('.panel textarea').first();
  async function requestOf(text: string): Promise<TurnRequest> {
    const { length } = await api.calls('requestTurn');
    await input.fill(text);
    await input.press('Enter');
    await expect.poll(() => api.calls('requestTurn')).toHaveLength(length + 1);
    return (await api.calls('requestTurn')).at(-1)?.[0] as TurnRequest;
  }

  const { ctx = '', ctxTail = '' } = await requestOf('Hola');
  expect(ctx).toMatch(/^\[SYSTEM .*\nGlobal skills folder: \/data\/\.zuv\/skills .*\nCurrently installed: notas\n/s);
  expect(ctx).toMatch(/\.\]\n\n\[OTHER AGENTS open in this workspace: 2:"b"\. .*@@ZUV:read_agent:.*\]$/);
  expect(canonicalProductText(ctx)).toBe(ctx);
  expect(ctxTail).toMatch(/^\[ANSWER RULE .*\n1\. Responde siempre en español.*\n\[\[NN_LANG:SPANISH\]\]/s);

  const rule = Buffer.from(JSON.stringify({ text: 'Sin emojis' })).toString('base64');
  const text = `Añadida.\n@@ZUV:rule_add:${rule}@@`;
  await api.answer('requestTurn', { ok: true, text, tokens: 0, trabajadoMs: 0, actions: [] });
  await expect.poll(() => page.locator('.panel').first().textContent()).toContain('Añadida.');
  expect((await requestOf('Sigue')).ctxTail).toContain('\n2. Sin emojis\n');
});
