import { expect, test } from 'vitest';
import { directive } from '../../../test/agent-world.ts';
import { manualClock } from '../../../test/clock.ts';
import { newCard } from '../../board/live/card.ts';
import { KB_ALL_ID } from '../../board/live/general.ts';
import { kbNormalize } from '../../board/live/normalize.ts';
import type { Board, KanbanCard } from '../../board/records.ts';
import type { ReplyTurn } from '../../outcome/reply-outcome.ts';
import { addCardDirective, kanbanContext } from './index.ts';

function openBoard() {
  const clock = manualClock();
  const KB = kbNormalize(null, clock);
  const [board] = KB.boards as [Board];
  const actions: string[] = [];
  let saves = 0;
  const { run } = addCardDirective(() => ({
    clock,
    live: { KB },
    board: { save: () => void saves++, repaint() {} },
    chats: { index: () => [{ id: 'a', title: 'Pintora', titleCustom: true, updatedAt: 0 }] },
    spaces: { list: () => [{ id: 'w1', name: 'Casa', panels: [] }] },
  }));
  const turn = { actions, owns: () => true } as Partial<ReplyTurn> as ReplyTurn;
  return {
    KB,
    board,
    actions,
    saved: () => saves,
    async add(...wishes: object[]): Promise<KanbanCard[]> {
      await run(wishes.map((wish) => directive('kanban_add', wish)).join(''), turn);
      return (board.cardOrder.waiting ?? []).flatMap((id) => board.cards[id] ?? []);
    },
  };
}

test.each<[what: string, wish: object, card: Partial<KanbanCard>]>([
  [
    'a whole one',
    { title: 'Pinta', content: 'a < b\nfin', priority: 'high', workspaceName: 'Casa', agentConvId: 'a' },
    {
      content: 'a &lt; b<br>fin',
      priority: 'high',
      workspaceId: 'w1',
      workspaceName: 'Casa',
      agentConvId: 'a',
      agentTitle: 'Pintora',
    },
  ],
  ['one without a title', { content: 'Pinta' }, { title: '(sin título)' }],
  ['a long title', { title: 'x'.repeat(200) }, { title: 'x'.repeat(140) }],
  ['an unknown priority', { title: 'Pinta', priority: 'critical' }, { priority: 'none' }],
  ['an unknown workspace', { title: 'Pinta', workspaceName: 'Luna' }, { workspaceId: '', workspaceName: 'Luna' }],
  ['an unknown agent', { title: 'Pinta', agentConvId: 'z' }, { agentConvId: '', agentTitle: '' }],
])('An agent adds a card: %s', async (_what, wish, card) => {
  const { add, actions, saved } = openBoard();
  const planned = await add({ title: 'Primera' }, wish);
  expect(planned).toHaveLength(2);
  expect(planned[1]).toMatchObject({ column: 'waiting', runState: 'idle', createdBy: 'zuv', ...card });
  expect([actions, saved()]).toEqual([['added a Kanban card', 'added a Kanban card'], 2]);
});

test('A directive without words adds nothing, and with the General board a card lands on the first one', async () => {
  const { add, KB, saved } = openBoard();
  expect([await add({ priority: 'high' }), saved()]).toEqual([[], 0]);
  KB.activeId = KB_ALL_ID;
  expect(await add({ title: 'Pinta' })).toHaveLength(1);
});

test('The manager is told of the planned cards, and of no others', () => {
  const { KB, board } = openBoard();
  const told = () => kanbanContext(KB, { kbText: (html) => html.replace(/<[^>]*>/g, ' ') });
  expect(told()).toMatch(/^\n\n\[KANBAN board: .*@@ZUV:kanban_done:\[cardId\]@@\. The planning column is empty\.\]$/);
  const cards = { k1: { title: 'Pinta', content: `Rojo<br>${'x'.repeat(200)}`, workspaceName: 'Casa' }, k2: {} };
  for (const [id, fields] of Object.entries(cards)) {
    board.cards[id] = newCard(KB, manualClock(), { id, ...fields });
  }
  Object.assign(board.cardOrder, { waiting: ['k1'], progress: ['k2'] });
  expect(told().split('\n').slice(3)).toEqual([`- [k1] Pinta (prio none, ws Casa): Rojo ${'x'.repeat(155)}]`]);
});
