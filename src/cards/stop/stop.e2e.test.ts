/*
 * Runs stops in a whole page and checks them by the calls that it makes to the outside, above all
 * how often a turn was requested and what was aborted. The first test writes cards and an order
 * into the live state and calls the stop itself, while the second plays and deletes a card by
 * mouse and keyboard. Both wait for the request of a turn first, since before it there would be
 * nothing to abort.
 */
import { expect, test } from 'vitest';
import { putCards } from '../../../test/card-editor.ts';
import { chatPages, FOLDER } from '../../../test/chat-page.ts';
import { card, task } from '../../../test/tasks.ts';

const open = chatPages();

test('the agent of two cards goes on when one is stopped, and ends with the other', async () => {
  const { api, inside, toast } = await open(['a']);
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  const cards = ['k1', 'k2'].map((id) => card(id, { agentConvId: 'a', priority: 'none', workspaceId: '' }));
  const order = task('Hazlas', { kbCardIds: ['k1', 'k2'] });
  // One order names both cards, so a single turn carries them and a stop of one has to reckon with
  // the other.
  await inside.evaluate(
    ({ app, board, conversations }, { cards, order }) => {
      const [shown] = board.session.live.KB.boards;
      const [panel] = conversations.chatState.panels;
      if (!shown || !panel) throw new Error('There is no board, or no panel');
      for (const each of cards) {
        shown.cards[each.id] = each;
        shown.cardOrder.progress?.push(each.id);
      }
      panel.history.push(order);
      app.neighbours.turns.start(panel, { automatic: true });
    },
    { cards, order },
  );
  await expect.poll(() => api.calls('requestTurn')).toHaveLength(1);
  const stop = (id: string) =>
    inside.evaluate(({ app, board }, id) => {
      const stopped = board.session.live.KB.boards[0]?.cards[id];
      if (stopped) app.neighbours.cards.kbStopCard(stopped, { tambien: [id] });
    }, id);
  await stop('k1');
  // k2 still runs in the same turn, so the stop of k1 must leave the list of aborts empty.
  expect([await toast(), await api.calls('abort')]).toEqual(['Parada: su agente terminará el turno en curso', []]);
  await stop('k2');
  // Exactly one entry: the first stop has not aborted anything belatedly either.
  expect(await api.calls('abort')).toEqual([[expect.any(String), 'detuviste la tarjeta del Kanban']]);
});

test('a card that is deleted on the board ends the turn of its agent', async () => {
  const { api, inside, page } = await open(['a']);
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  await putCards(inside, { waiting: [{ id: 'k1', agentConvId: 'a' }] });
  await inside.evaluate(({ conversations }) => conversations.showView('kanban'));
  await page.hover('[data-id=k1]');
  await page.click('[data-id=k1] .kb-card-play');
  await expect.poll(() => api.calls('requestTurn')).toHaveLength(1);
  await page.click('[data-id=k1] .kb-card-title');
  await page.keyboard.press('Delete');
  // A deletion cuts the turn as a stop does, but gives a reason of its own.
  await expect.poll(() => api.calls('abort')).toEqual([[expect.any(String), 'se borró la tarjeta del Kanban']]);
});
