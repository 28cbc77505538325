/*
 * Starts cards on one opened page of a shared board and checks what the watchdog makes of them on
 * another, then two cases of a chat that comes late or goes away. The first test writes through
 * two sessions on one clock, so the order of saves and page openings decides what each page knows.
 * The other two need only one set of cards, whose watchdog runs while the test moves the clock.
 */
import { expect, test } from 'vitest';
import { boardFolder } from '../../../test/board-session.ts';
import { openCards } from '../../../test/cards.ts';
import { card } from '../../../test/tasks.ts';
import { HOUR, MINUTE } from '../../base/durations.ts';
import { allCards } from '../../board/live/general.ts';
import { beginRun } from '../play/index.ts';

test('cards that another computer has started are left to it, and those of a start are taken up', async () => {
  const { clock, openPage } = boardFolder();
  const save = () => clock.advance(5000);
  const other = openPage();
  const [ofAgent, ofManager] = other.add(['of an agent', 'of the manager', 'title']);
  Object.assign(ofAgent ?? {}, { agentConvId: 'a' });
  await save();
  // Opened before the runs begin, so this page gets to know of them while it is open.
  const page = openPage();
  for (const card of [ofAgent, ofManager]) {
    if (card) beginRun(other.session.live.KB, Object.assign(card, { executionId: card.id }), clock.now());
  }
  other.session.saveKanban();
  await save();
  page.rename('title', 'new title');
  await save();
  // Another agent's card would be none of the turn that works on it there.
  const worked = page.cardCalled('of an agent');
  page.session.giveCard(worked, { agentConvId: 'b' });
  expect(worked.agentConvId).toBe('a');

  async function watch({ session }: typeof page) {
    const isRunElsewhere = session.isRunElsewhere;
    const cards = allCards(session.live.KB);
    const world = openCards(cards, { clock, agents: { a: [] }, ports: { isRunElsewhere } });
    // The ▶ came from another computer, so it has not lifted the agent's stop here.
    Object.assign(world.agent('a').panel, { _userStopped: 1 });
    world.parts.watchdog.start();
    await clock.advance(HOUR);
    // Sorted, so that the expected words do not depend on the order of the cards.
    const phases = cards.map((card) => world.parts.owners.kbCardFase(card).fase);
    return [world.asked.length, phases.sort().join(' ')];
  }
  expect(await watch(page)).toEqual([0, 'cola cola ninguna']);
  // A page opened only after the runs began takes them up: one request goes out and one card
  // works.
  expect(await watch(openPage())).toEqual([1, 'ninguna ninguna trabaja']);
});

// The agent is missing for the first two minutes of the watch, and the card must not be parked for
// that.
test.each(['idle', 'running'] as const)(
  'an agent whose chat comes later than its %s card is not gone',
  async (runState) => {
    const early = card('k1', { agentConvId: 'a', runState });
    const { parts, clock, order, addAgent } = openCards([early]);
    parts.watchdog.start();
    await clock.advance(2 * MINUTE);
    addAgent('a');
    await clock.advance(2 * MINUTE);
    expect([order.progress, early.revisarMotivo]).toEqual([['k1'], undefined]);
  },
);

test('a card whose chat is deleted elsewhere while its agent works is given to nobody else', async () => {
  const worked = card('k1', { agentConvId: 'a' });
  const { parts, clock, asked, index } = openCards([worked], { agents: { a: [] }, runner: { outcome: {} } });
  parts.watchdog.start();
  parts.play.kbRunCards([worked]);
  await clock.advance(MINUTE);
  // Emptied in place, because the cards' world holds this same array.
  index.length = 0;
  await clock.advance(HOUR);
  expect(asked.map(({ request }) => request.convId)).toEqual(['a']);
});
