import { expect, test } from 'vitest';
import { type ChatScene, chatPages, FOLDER } from '../../../test/chat-page.ts';
import { card } from '../../../test/tasks.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { TurnRequest } from '../../turns/records.ts';

const open = chatPages();

const idle = (id: string, more: Partial<KanbanCard>) =>
  card(id, { column: 'waiting', runState: 'idle', priority: 'none', agentConvId: '', workspaceId: '', ...more });

async function openDesk(scene: ChatScene) {
  const opened = await open(scene);
  const { page, api, inside } = opened;
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  await api.always('convUpsertSync', { ok: true });
  return {
    ...opened,
    play: (...cards: KanbanCard[]) =>
      inside.evaluate(({ app, board }, cards) => {
        const [shown] = board.session.live.KB.boards;
        for (const each of cards) {
          Object.assign(shown?.cards ?? {}, { [each.id]: each });
          shown?.cardOrder.waiting?.push(each.id);
        }
        app.neighbours.cards.kbRunCards(cards);
      }, cards),
    /** The chats that were asked, with the card that each has got. */
    async asked() {
      const requests = (await api.calls('requestTurn')).map(([request]) => request as TurnRequest);
      return requests.map(({ convId, messages }) => [convId, /\[(\w+)\]/.exec(JSON.stringify(messages?.at(-1)))?.[1]]);
    },
    /** What the user has before them. */
    seen: () =>
      page.evaluate(() => {
        const { activeElement: field } = document;
        const panels = [...document.querySelectorAll('#panels .panel')];
        const { value, selectionStart } = field instanceof HTMLTextAreaElement ? field : {};
        return [panels.length, panels.findIndex((panel) => panel.contains(field)), value, selectionStart];
      }),
  };
}

test('whoever writes goes on writing while cards reach agents in every place', async () => {
  const chats = [{ id: 'a' }, { id: 'b' }, { id: 'd', folder: '/data/dos' }, { id: 'e', folder: '/data/dos' }];
  const desk = await openDesk({ panels: ['a', null, null], chats });
  const { page, play, asked, seen, inside } = desk;
  const input = page.locator('.panel textarea').nth(1);
  await input.fill('media frase');
  await input.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(5, 5));
  const before = await seen();
  await play(
    idle('open', { agentConvId: 'a' }),
    idle('closed', { agentConvId: 'b' }),
    idle('unbuilt', { agentConvId: 'd' }),
    idle('closedthere', { agentConvId: 'e' }),
    idle('fresh', { workspaceId: 'w2' }),
  );
  await expect.poll(async () => (await asked()).length).toBe(5);
  expect(await seen()).toEqual(before);
  const chatsOf = await inside.evaluate(({ conversations: { chatState }, workspaces: { workspaceState } }) => [
    chatState.panels.map(({ convId }) => convId),
    workspaceState.wsCache.get('w2')?.panels.map(({ convId }) => convId),
  ]);
  const fresh = (await asked()).at(-1)?.[0];
  expect(await asked()).toEqual([
    ['a', 'open'],
    ['b', 'closed'],
    ['d', 'unbuilt'],
    ['e', 'closedthere'],
    [fresh, 'fresh'],
  ]);
  expect(chatsOf).toEqual([
    ['a', null, 'b'],
    ['d', 'e', fresh],
  ]);
});

test('the new agents of many cards all get their places in the grid, in the order of the cards', async () => {
  const { page, play, asked, seen } = await openDesk({ panels: 1 });
  const input = page.locator('.panel textarea');
  await input.fill('media frase');
  const titles = ['Muro', 'Mesa', 'Taller', 'Seto', 'Suelo'];
  await play(...titles.map((title, at) => idle(`k${at}`, { title, workspaceId: 'w1' })));
  const placed = () => page.locator('#panels > .prow > .panel textarea').evaluateAll((all) => all.length);
  await expect.poll(placed).toBe(1 + titles.length);
  expect(await seen()).toEqual([1 + titles.length, 0, 'media frase', 'media frase'.length]);
  expect((await asked()).map(([, card]) => card)).toEqual(titles.map((_title, at) => `k${at}`));
});

test.each<[what: string, agent: string, hasFolder: boolean, wayOn: string]>([
  ['cannot be read', 'b', true, 'pulsa ▶ de nuevo'],
  [
    'is in a workspace without its folder',
    'd',
    false,
    'no se puede usar la carpeta de su espacio de trabajo: ábrelo para ver por qué y pulsa ▶',
  ],
])('a card whose agent %s rests, and leaves no panel behind', async (_what, agentConvId, hasFolder, wayOn) => {
  const { api, page, play, asked, seen, inside, toast } = await openDesk({ panels: 1 });
  await api.always('wsResolve', { ok: hasFolder });
  await page.locator('.panel textarea').fill('media frase');
  const before = await seen();
  await play(idle('k1', { agentConvId }));
  if (hasFolder) {
    await expect.poll(() => api.calls('convGet')).toHaveLength(1);
    await api.fail('convGet', 'cut');
  }
  await expect.poll(toast).toBe(`La tarjeta no pudo iniciarse — ${wayOn}`);
  const state = await inside.evaluate(({ board }) => board.session.live.KB.boards[0]?.cards.k1?.runState);
  expect([state, await asked(), await seen()]).toEqual(['idle', [], before]);
});
