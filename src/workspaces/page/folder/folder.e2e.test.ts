import { expect, test } from 'vitest';
import { chatPages, FOLDER, OTHER_FOLDER } from '../../../../test/chat-page.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';
import type { TurnRequest } from '../../../turns/records.ts';
import type { Workspace } from '../../records.ts';

const open = chatPages();

const NEW = '/data/nueva';
const GONE = { ok: false, folder: FOLDER };
const THERE = { ok: true, folder: FOLDER };
const RENAMED = { ok: true, folder: NEW, renamed: true };
const BLOCKED = 'Primero localiza la carpeta de este espacio de trabajo.';

/** "Uno" in view with the chats a and b; c is closed. */
async function desk() {
  const opened = await open(['a', 'b']);
  const { page, api, inside } = opened;
  await api.always('zuvRoot', { root: '/data' });
  const regainFocus = () => page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  return {
    ...opened,
    regainFocus,
    input: page.locator('.panel textarea').first(),
    isLocked: () => page.isVisible('#wsLock'),
    focused: () => page.evaluate(() => document.activeElement?.id || document.activeElement?.tagName),
    stored: (): Promise<Workspace[]> => page.evaluate(() => JSON.parse(localStorage.getItem('workspaces') ?? '[]')),
    savedFolders: async () => (await opened.savedIndex()).map(({ folder }) => folder),
    goTo: (id: string) => inside.evaluate(({ workspaces }, id) => workspaces.openWorkspace(id), id),
    async check(answer: object) {
      await regainFocus();
      await api.answer('wsResolve', answer);
    },
  };
}

test('the lock keeps the draft from keys and sends, stops working agents, and gives the caret back', async () => {
  const { page, api, inside, input, check, regainFocus, isLocked, focused, toast } = await desk();
  await inside.evaluate(({ workspaces }) => Object.assign(workspaces.activeWs() ?? {}, { name: '<b>$&' }));
  await page.locator('.panel textarea').last().fill('Trabaja');
  await page.keyboard.press('Enter');
  await api.answer('wsResolve', { ok: true });
  await input.fill('A medias');
  await regainFocus();
  await api.fail('wsResolve', 'cut');
  expect(await page.textContent('#wsLockText')).toContain('“<b>$&”: su carpeta se movió');
  await page.keyboard.type(' más\n');
  await inside.evaluate(({ conversations, turns }) =>
    turns.turnRunner.sendMessage(conversations.chatState.panels[0] as ChatPanel),
  );
  expect([await toast(), (await api.calls('requestTurn')).length, await api.calls('pickFolder')]).toEqual([
    BLOCKED,
    1,
    [],
  ]);

  await page.getByRole('button', { name: 'Detener el agente' }).click();
  expect(await api.calls('abort')).toHaveLength(1);
  await api.answer('requestTurn', { ok: true, aborted: true, text: '' });
  await page.waitForSelector('#wsLockStop', { state: 'hidden' });
  expect(await focused()).toBe('wsLockCard');

  await check(THERE);
  await page.keyboard.type('.');
  expect([await isLocked(), await input.inputValue()]).toEqual([false, 'A medias.']);
});

test('a lock is its own workspace’s: neither a switch nor a late answer brings it to another', async () => {
  const { api, check, regainFocus, goTo, isLocked, focused } = await desk();
  await check(GONE);
  await regainFocus();
  await goTo('w2');
  expect([await isLocked(), await focused()]).toEqual([false, 'TEXTAREA']);
  await api.answer('wsResolve', GONE);
  expect(await isLocked()).toBe(false);
  await goTo('w1');
  expect([await isLocked(), await focused()]).toEqual([true, 'wsLockCard']);
  await goTo('w3');
  expect(await isLocked()).toBe(false);
});

test.each([
  [GONE, THERE, false],
  [THERE, GONE, true],
  [RENAMED, GONE, false],
])('the answers %j and %j leave the same lock in either order', async (first, second, locked) => {
  for (const order of [0, 1]) {
    const { inside, isLocked } = await desk();
    await inside.evaluate(
      async ({ workspaces }, { answers, order }) => {
        const checks = answers.map(() => workspaces.checkWsFolder());
        const { fakeCalls } = window as unknown as { fakeCalls: { outcome: PromiseWithResolvers<unknown> }[] };
        const calls = fakeCalls.slice(-2);
        for (const index of [order, 1 - order]) {
          calls[index]?.outcome.resolve(answers[index]);
          await checks[index];
        }
      },
      { answers: [first, second], order },
    );
    expect(await isLocked()).toBe(locked);
  }
});

test('a rename is followed, with every chat, although the user has left the workspace', async () => {
  const { api, regainFocus, goTo, stored, savedFolders } = await desk();
  await regainFocus();
  await goTo('w2');
  await api.answer('wsResolve', RENAMED);
  expect(await savedFolders()).toEqual([NEW, NEW, NEW, OTHER_FOLDER]);
  expect(await api.calls('linkProjects')).toEqual([[[NEW, OTHER_FOLDER]]]);
  expect((await stored())[0]).toMatchObject({ name: 'Uno', folder: NEW });
  expect((await stored())[0]).not.toHaveProperty('formerFolders');
});

test('a rename onto the folder of another workspace locks, and mixes no chats', async () => {
  const { check, isLocked, savedFolders } = await desk();
  await check({ ...RENAMED, folder: OTHER_FOLDER });
  expect([await isLocked(), await savedFolders()]).toEqual([true, []]);
});

test.each(['is not loaded', 'is refused'])('when the index %s, a later check brings the chats along', async (how) => {
  const { api, inside, check, stored, savedFolders, toast } = await desk();
  const setLoaded = (_convsLoaded: boolean) =>
    inside.evaluate(({ conversations }, state) => void Object.assign(conversations.chatState, state), { _convsLoaded });
  await setLoaded(how === 'is refused');
  await api.always('convSaveMeta', { ok: false, error: 'ENOSPC' });
  await check(RENAMED);
  expect(await api.calls('convSaveMeta')).toHaveLength(how === 'is refused' ? 1 : 0);
  expect(await toast()).toContain('No he podido guardar');
  expect((await stored())[0]).toMatchObject({ folder: NEW, formerFolders: [FOLDER] });

  // As the next start reads it.
  await inside.evaluate(
    ({ conversations }, folder) => Object.assign(conversations.convOf('c') ?? {}, { folder }),
    FOLDER,
  );
  await setLoaded(true);
  await api.always('convSaveMeta', { ok: true });
  await check({ ok: true, folder: NEW });
  expect(await savedFolders()).toEqual([NEW, NEW, NEW, OTHER_FOLDER]);
  expect((await stored())[0]).not.toHaveProperty('formerFolders');
});

test.each([
  [null, 'w1', /^$/],
  ['/data', 'w1', /^Elige una carpeta DENTRO/],
  ['/data-copia/uno', 'w1', /^Elige una carpeta DENTRO/],
  [`${OTHER_FOLDER}/`, 'w1', /ya es un espacio de trabajo/],
  [NEW, 'w2', /^$/],
])('locating %s, with %s in view by then, changes nothing', async (path, inView, notice) => {
  const { page, api, check, goTo, stored, savedFolders, toast } = await desk();
  await check(GONE);
  await page.click('#wsLockBtn');
  await goTo(inView);
  await api.answer('pickFolder', path && { path, name: 'x' });
  expect(await toast()).toMatch(notice);
  expect((await stored()).map(({ folder }) => folder)).toEqual([FOLDER, OTHER_FOLDER, undefined]);
  expect(await savedFolders()).toEqual([]);
});

test.each([
  [null, /^$/, []],
  ['/data', /deben estar dentro de la carpeta raíz/, []],
  [NEW, /^$/, [{ name: 'Workspace 4', folder: NEW, panels: [null, null, null, null], prompt: '' }]],
])('a new workspace on %s', async (path, notice, added) => {
  const { api, inside, stored, toast } = await desk();
  await api.always('pickFolder', path && { path, name: '' });
  await inside.evaluate(({ workspaces }) => workspaces.newWorkspace());
  expect(await api.calls('pickFolder')).toEqual([
    ['/data', expect.objectContaining({ newFolder: expect.any(String) })],
  ]);
  expect(await toast()).toMatch(notice);
  expect((await stored()).slice(3)).toMatchObject(added);
  expect(await api.calls('linkProjects')).toEqual(added.map(({ folder }) => [[folder]]));
});

test('a new workspace on the folder of another opens that one', async () => {
  const { api, inside, inView, stored } = await desk();
  await api.always('pickFolder', { path: `${OTHER_FOLDER}/`, name: 'dos' });
  await inside.evaluate(({ workspaces }) => workspaces.newWorkspace());
  expect(await inView()).toEqual(['d']);
  expect((await stored()).map(({ name }) => name)).toEqual(['Uno', 'Dos', 'Suelto']);
});

test('a folder outside the data root that waits for the user is told as such', async () => {
  const { page, check, isLocked } = await desk();
  await check({ ...GONE, isUnasked: true });
  expect(await page.textContent('#wsLockText')).toContain('fuera de la carpeta raíz de datos');
  await check(THERE);
  expect(await isLocked()).toBe(false);
});

test('a missing folder is looked for where it was', async () => {
  const { page, api, check } = await desk();
  await check(GONE);
  await page.click('#wsLockBtn');
  expect(await api.calls('pickFolder')).toEqual([
    [FOLDER, { title: 'Dónde está ahora la carpeta de «Uno»', forWorkspace: true }],
  ]);
});

test('a workspace that comes into view while it is found beside another is not left locked', async () => {
  const { page, api, check, goTo, stored, isLocked } = await desk();
  await check(GONE);
  await page.click('#wsLockBtn');
  await api.answer('pickFolder', { path: '/data/x/uno', name: 'uno' });
  await api.answer('wsResolve', { ok: true, folder: '/data/x/uno' });
  await goTo('w2');
  for (const ok of [true, false, false, true]) await api.answer('wsResolve', { ok });
  expect((await stored()).map(({ folder }) => folder)).toEqual(['/data/x/uno', '/data/x/dos', undefined]);
  expect(await isLocked()).toBe(false);
});

test('a turn runs in the renamed folder although another check was told of the rename', async () => {
  const { api, input, regainFocus } = await desk();
  await regainFocus();
  await input.fill('Sigue');
  await input.press('Enter');
  for (const answer of [RENAMED, GONE, { ok: true, folder: NEW }]) await api.answer('wsResolve', answer);
  expect((await api.calls('requestTurn')).map(([request]) => (request as TurnRequest).cwd)).toEqual([NEW]);
});

test('no turn is sent to the old name of a folder whose rename did not last', async () => {
  const { page, api, inside, input } = await desk();
  await inside.evaluate(({ app, workspaces }) => {
    // As the save of the layout does when the list on disk wins.
    app.neighbours.share.folderMoved = (folder) => void Object.assign(workspaces.activeWs() ?? {}, { folder });
  });
  await input.fill('Sigue');
  await input.press('Enter');
  await api.answer('wsResolve', RENAMED);
  expect(await api.calls('requestTurn')).toEqual([]);
  expect(await page.textContent('#panels')).toContain('⚠ La carpeta');
});

test('an agent that is closed while its folder is checked sends nothing', async () => {
  const { api, inside, input } = await desk();
  await input.fill('Sigue');
  await input.press('Enter');
  await inside.evaluate(({ conversations }) =>
    conversations.closePanel(conversations.chatState.panels[0] as ChatPanel),
  );
  await api.answer('wsResolve', THERE);
  expect([await api.calls('requestTurn'), await api.calls('setBusy')]).toEqual([[], [[true], [false]]]);
});

test('an agent that the user shares is held back by the folder that it runs in', async () => {
  const { api, inside, input, toast } = await desk();
  await inside.evaluate(({ app }) => {
    app.neighbours.share.shareOf = () => ({ owner: true, srcFolder: '/data/origen' }) as never;
  });
  await input.fill('Sigue');
  await input.press('Enter');
  await api.answer('wsResolve', { ok: false });
  expect([await toast(), await input.inputValue()]).toEqual([BLOCKED, 'Sigue']);
  await input.press('Enter');
  await input.press('Enter');
  for (const _ of [1, 2, 3]) await api.answer('wsResolve', { ok: true, folder: '/data/origen' });
  expect((await api.calls('requestTurn')).map(([request]) => (request as TurnRequest).cwd)).toEqual(['/data/origen']);
});
