import { expect, test } from 'vitest';
import { directive } from '../../../../test/agent-world.ts';
import { chatPages, FOLDER } from '../../../../test/chat-page.ts';
import { AUTO_CHAIN_MAX } from '../../../outcome/ports.ts';
import type { TurnRequest } from '../../records.ts';

const open = chatPages();

const ran = (text: string) => ({ ok: true, text, tokens: 0, trabajadoMs: 0, actions: [] });

/** The chats a and b in view, c and d in the second workspace. `write` gives a chat in view an order. */
async function openDesk() {
  const opened = await open({ panels: ['a', 'b'], chats: [...'abcd'].map((id) => ({ id, title: `Chat ${id}` })) });
  const { page, api, inside } = opened;
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  await api.always('convUpsertSync', { ok: true });
  const requests = async () => (await api.calls('requestTurn')).map(([request]) => request as TurnRequest);
  return {
    ...opened,
    requests,
    async write(at: number, text: string) {
      await page.locator('.panel textarea').nth(at).fill(text);
      await page.keyboard.press('Enter');
    },
    /** What the user has before them. */
    seen: () =>
      inside.evaluate(({ conversations: { chatState }, workspaces: { workspaceState } }) => {
        const { activeElement: field } = document;
        const { value, selectionStart } = field instanceof HTMLTextAreaElement ? field : {};
        const place = chatState.panels.findIndex(({ input }) => input === field);
        return [workspaceState.activeWsId, place, value, selectionStart, chatState.activePanel?.convId];
      }),
    /** The chats of the workspace that is out of view. */
    outOfView: (wsId: string) =>
      inside.evaluate(
        ({ workspaces }, wsId) =>
          workspaces.workspaceState.wsCache
            .get(wsId)
            ?.panels.map(({ history, busy }) => [history.findLast(({ text }) => text)?.content, busy]),
        wsId,
      ),
  };
}

test('a new agent of a hidden workspace takes nothing from whoever writes elsewhere, and neither does a message', async () => {
  const { api, page, write, enter, seen, outOfView, requests, stored } = await openDesk();
  await write(0, 'Reparte');
  await enter('w2');
  const input = page.locator('.panel textarea').first();
  await input.fill('media frase');
  await input.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(5, 5));
  const before = await seen();
  await page.evaluate(() => {
    document.addEventListener('focusout', () => Object.assign(window, { hasLostFocus: true }), true);
  });
  const orders =
    directive('new_agent', { task: 'Pinta', title: 'Color' }) +
    directive('send_to_agent', { target: 2, message: 'Barre' });
  await api.answer('requestTurn', ran(`Va.${orders}`));
  await expect.poll(async () => (await requests()).length).toBe(3);
  await page.keyboard.type(' y');
  expect(await seen()).toEqual([...before.slice(0, 2), 'media y frase', 7, before[4]]);
  expect(await page.evaluate(() => Reflect.get(window, 'hasLostFocus'))).toBeUndefined();
  expect(await outOfView('w1')).toEqual([
    ['Reparte', false],
    ['Barre', true],
    ['Pinta', true],
  ]);
  const created = (await requests()).find(({ convId = '' }) => convId && convId.length > 1)?.convId;
  expect(await stored('workspaces')).toMatchObject([{ panels: ['a', 'b', created] }, {}, {}]);
  await enter('w1');
  expect(await page.locator('.panel').count()).toBe(3);
  expect(await page.locator('.panel textarea').last().getAttribute('placeholder')).toBe('Color');
});

/** What agent a, in view, orders while the user writes to b. */
test.each([
  ['opens a new agent', directive('new_agent', { task: 'Pinta' }), 3],
  ['opens one in another workspace', directive('new_agent', { task: 'Pinta', workspace: 'dos' }), 2],
  ['opens panels', '@@ZUV:open_panels:2@@', 4],
  ['closes its own panel', '@@ZUV:close_panel@@', 1],
])('whoever writes goes on writing while another agent %s', async (_what, orders, panels) => {
  const { api, page, write, seen } = await openDesk();
  await write(0, 'Reparte');
  await page.locator('.panel textarea').nth(1).fill('media frase');
  const [wsId, , ...rest] = await seen();
  await api.answer('requestTurn', ran(`Va.\n${orders}`));
  await expect.poll(() => page.locator('.panel').count()).toBe(panels);
  await expect.poll(() => api.calls('turnStored')).toHaveLength(1);
  expect(await seen()).toEqual([wsId, panels === 1 ? 0 : 1, ...rest]);
});

test.each<[string, (desk: Awaited<ReturnType<typeof openDesk>>) => Promise<unknown>]>([
  ['opens the list of chats', ({ page }) => page.click('#historyBtn')],
  ['opens the menu of a chat', ({ panel }) => panel(1).click({ button: 'right' })],
  ['is about to find something', ({ page }) => page.keyboard.press('Control+f')],
  [
    'drags a panel',
    async ({ page, panel }) => {
      await page.keyboard.down('Control');
      await panel(1).hover();
      await page.mouse.down();
    },
  ],
  ['has not asked for it', ({ set }) => set(0, { _autoTurnRun: true })],
])('whoever %s stays there while an agent opens one in another workspace', async (_what, begin) => {
  const desk = await openDesk();
  const { api, page, write, seen, requests } = desk;
  await write(0, 'Reparte');
  await begin(desk);
  const focused = await page.evaluateHandle(() => document.activeElement);
  const before = await seen();
  await api.answer('requestTurn', ran(`Va.${directive('new_agent', { task: 'Pinta', workspace: 'dos' })}`));
  await expect.poll(async () => (await requests()).length).toBe(2);
  expect(await seen()).toEqual(before);
  expect(await focused.evaluate((element) => element === document.activeElement)).toBe(true);
});

test('the user is taken to a new agent when they write nowhere', async () => {
  const { api, write, seen, requests } = await openDesk();
  await write(0, 'Reparte');
  await api.answer('requestTurn', ran(`Va.${directive('new_agent', { task: 'Pinta', workspace: 'dos' })}`));
  await expect.poll(async () => (await requests()).length).toBe(2);
  const { convId } = (await requests())[1] ?? {};
  expect(await seen()).toEqual(['w2', 1, '', 0, convId]);
});

test('the manager reaches a workspace by its very name, and there passes over shared chats and stopped ones', async () => {
  const names = ['Web', 'web', 'Diseño'.normalize('NFD')];
  const kinds = ['shared', 'stopped', 'free'];
  const chats = names.flatMap((_name, at) => kinds.map((kind) => `${kind} ${at}`));
  const shares = names.map((_name, at) => [`shared ${at}`, { shareId: `s${at}`, members: [], rev: 1, owner: true }]);
  const folderOf = (at: number) => `/data/${at}`;
  const { api, inside, page } = await open({
    panels: chats.slice(0, 3),
    chats: chats.map((id, at) => ({
      id,
      folder: folderOf(Math.floor(at / 3)),
      userStopped: id.startsWith('stopped') ? 1 : undefined,
    })),
    spaces: names.map((name, at) => ({
      id: `w${at}`,
      name,
      folder: folderOf(at),
      panels: chats.slice(at * 3, at * 3 + 3),
    })),
    stored: { shareUnitProjectV1: '1', zuvShares: JSON.stringify(Object.fromEntries(shares)) },
  });
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  await api.always('convUpsertSync', { ok: true });
  await inside.evaluate(({ conversations }) => conversations.showView('zuv'));
  await page.fill('#zuvAsk', 'Reparte');
  await page.keyboard.press('Enter');
  const orders = ['web', 'Diseño', 'Web'].map((workspace) => directive('route', { workspace, message: 'Pinta' }));
  await api.answer('requestTurn', ran(`Va.${orders.join('')}`));
  const asked = async () => (await api.calls('requestTurn')).map(([request]) => (request as TurnRequest).convId);
  await expect.poll(asked).toEqual(['__zuv_manager__', 'free 1', 'free 2', 'free 0']);
});

test('two agents that thank each other stop in view of the user, whose next click lets them go on', async () => {
  const { api, write, panel, requests } = await openDesk();
  await write(0, 'Da las gracias');
  for (let turn = 0; turn <= AUTO_CHAIN_MAX; turn++) {
    await expect.poll(async () => (await requests()).length).toBe(turn + 1);
    const thanks = directive('send_to_agent', { target: turn % 2 ? 1 : 2, message: '¡Gracias a ti!' });
    await api.answer('requestTurn', ran(`Gracias.${thanks}`));
  }
  const last = panel(1);
  await expect
    .poll(() => last.locator('.auto-turn-note').allTextContents())
    .toEqual(['⏸ Telvano se ha detenido: demasiados turnos automaticos seguidos (escribe algo para seguir)']);
  expect(await last.locator('.queued').count()).toBe(1);
  await last.locator('.queue-row button').first().click();
  await expect.poll(async () => (await requests()).length).toBe(AUTO_CHAIN_MAX + 2);
});
