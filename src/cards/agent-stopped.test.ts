// The user stops an agent at work on a card, or closes its chat, and has it go on there.
import { expect, test } from 'vitest';
import { openCards } from '../../test/cards.ts';
import { card } from '../../test/tasks.ts';
import { DAY, MINUTE } from '../base/durations.ts';
import { AGENT_STOPPED } from '../board/lifecycle/reasons.ts';

const SENT = 'Enviada.\n@@ZUV:kanban_done:[k1]@@\n@@ZUV:summary:Oferta enviada@@';
const ACTED = { actions: ['Running: mail'], safeToReplay: false as const };

test.each([
  ['continúa', 'stopped', 2],
  ['continúa', 'closed', 2],
  // Its agent is then asked whether the card is done, and told to repeat nothing.
  ['Mejor con el asunto «Oferta de mayo»', 'stopped', 3],
])('"%s", written where the agent was %s, ends the card, and nothing is left for ▶', async (words, how, turns) => {
  const cards = [card('k1', { title: 'Envía la oferta', agentConvId: 'a', column: 'waiting', runState: 'idle' })];
  const { parts, asked, clock, agent, index, order, runner, write } = openCards(cards, {
    agents: { a: [] },
    runner: { outcome: {} },
  });
  const { host, panel } = agent('a');
  parts.watchdog.start();
  parts.play.kbRunCards(cards);
  await clock.advance(MINUTE);
  runner.stops.markUserStopped(host);
  await asked[0]?.answer('', { aborted: true, ...ACTED });
  Object.assign(index[0] ?? {}, { userStopped: 1 });
  panel._disposed = how === 'closed';
  await clock.advance(2 * MINUTE);
  expect([order.review, cards[0]?.revisarMotivo]).toEqual([['k1'], AGENT_STOPPED]);

  panel._disposed = false;
  delete index[0]?.userStopped;
  await write(agent('a'), words);
  await asked[1]?.answer(SENT, ACTED);
  await clock.advance(10 * MINUTE);
  await asked[2]?.answer(SENT);
  await clock.advance(DAY);
  expect([order.done, asked.length]).toEqual([['k1'], turns]);
  expect(cards[0]).not.toHaveProperty('revisarMotivo');
});

test.each([
  ['at once', 0],
  ['once its card was parked', 2 * MINUTE],
])('an agent that fails after "continúa" is tried again, if that was written %s', async (_when, rest) => {
  const cards = [card('k1', { title: 'Envía la oferta', agentConvId: 'a' })];
  const { parts, asked, clock, agent, runner, write } = openCards(cards, {
    agents: { a: [] },
    runner: { outcome: {} },
  });
  parts.watchdog.start();
  parts.play.kbRunCards(cards);
  await clock.advance(MINUTE);
  runner.stops.markUserStopped(agent('a').host);
  await asked[0]?.answer('', { aborted: true, ...ACTED });
  await clock.advance(rest);
  await write(agent('a'), 'continúa');
  for (const at of [1, 2]) {
    await asked[at]?.fail('400 invalid_request_error: prompt is too long', { safeToReplay: true });
    await clock.advance(10 * MINUTE);
  }
  expect([cards[0]?.runState, asked.length]).toEqual(['running', 4]);
});
