// The page dies after each of its effects in turn, while an agent reads another chat and goes on with it.
import { expect, test } from 'vitest';
import { directive } from '../../../test/agent-world.ts';
import { emptyWorld, openMortalPage } from '../../../test/mortal-page.ts';
import { createAgentDirectives } from './index.ts';
import type { AgentWorld } from './world.ts';

/** Answers whether the page lived to its end. */
async function live(lifetime: number): Promise<boolean> {
  const world = emptyWorld();
  let cards = 300;
  const orders = createAgentDirectives({
    clock: world.clock,
    hasPlace: () => true,
    agentsBeside: () => [],
    chats: () => [{ id: 'x', title: 'Fichas' }],
    // Its own agent goes on meanwhile.
    newestMessages: async () => [{ role: 'user', content: `Hay ${cards++}` }],
  } as unknown as AgentWorld);
  const openPage = () => openMortalPage(world, { directives: orders.agents });

  const page = openPage();
  page.life.effects = lifetime;
  await page.write(page.chat, 'Lee las fichas');
  if (page.life.effects > 0) await page.reply(`Las leo.${directive('read_agent', { chat: 'fichas' })}`);
  if (page.life.effects > 0) await page.reply('Hay 300');

  const next = openPage();
  await next.resume();
  await next.runner.queue.panelDrainOne(next.host);
  await next.clock.advance(0);
  for (let at = 0; at < next.asked.length; at++) {
    const isToldAll = next.asked[at]?.request.messages?.some(({ content }) => content.includes('CONTEXTO'));
    await next.reply(isToldAll ? 'Hay 300' : `Las leo.${directive('read_agent', { chat: 'fichas' })}`);
    await next.clock.advance(1000);
  }
  const messages = world.chats.get('c1')?.messages ?? [];
  const isAsked = messages.some(({ content }) => content === 'Lee las fichas');
  const notes = messages.filter(({ content }) => content.includes('CONTEXTO'));
  const answer = messages.findLast(({ role, _hidden }) => role === 'assistant' && !_hidden)?.content;
  expect([lifetime, notes.length, answer]).toEqual(isAsked ? [lifetime, 1, 'Hay 300'] : [lifetime, 0, undefined]);
  expect([lifetime, next.panel.queue]).toEqual([lifetime, []]);
  return page.life.effects > 0;
}

test('whenever the page ends, the agent gets what it asked for once, and answers', async () => {
  let lifetime = 0;
  while (!(await live(lifetime))) lifetime++;
  expect(lifetime).toBeGreaterThan(10);
});
