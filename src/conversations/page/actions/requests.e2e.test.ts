/*
 * Drives the questions about closing, deleting, copying and merging chats in a real page, mostly
 * through the keys, menus and buttons that a user has. `open` gives each test its own page with
 * the named chats in panels; the test then acts, answers with `#confirmYes` or `#confirmCancel`,
 * and reads the panels in view, the saved index, the toast or the calls that the api got. Several
 * change the page while a question is open, since a yes holds for the chats asked about.
 * `api.always` fixes a reply beforehand, while `api.hold` leaves a call pending until
 * `api.answer`.
 */
import { expect, test } from 'vitest';
import { CHATS, chatPages, queued } from '../../../../test/chat-page.ts';
import { playView } from '../../../../test/views.ts';
import type { ChatPanel } from '../panels/panel.ts';

const open = chatPages();

type Opened = Awaited<ReturnType<typeof open>>;

const savedIds = async ({ savedIndex }: Opened) => (await savedIndex()).map(({ id }) => id);

/**
 * Stops after the last click, so the caller finds the question open, or none where there is
 * nothing to ask.
 */
async function askToDeleteAll({ page }: Opened): Promise<void> {
  for (const id of ['historyBtn', 'historyOpts', 'deleteAll']) await page.click(`#${id}`);
}

/**
 * Calls the page directly instead of clicking, so it also works while a question is open. The
 * function runs in the page and sees no variable of the test, hence `wsId` as an argument.
 */
const switchTo = ({ inside }: Opened, wsId: string) =>
  inside.evaluate(({ workspaces }, wsId) => workspaces.openWorkspace(wsId), wsId);

test('a close asks before it ends an agent or leaves it waiting, and says what is true for it', async () => {
  const { page, inside, inView, set, toast } = await open(['a', 'b', 'c']);
  const queue = [{ msg: queued('q1'), el: null }];
  // The cases build on each other, as they change the same panel: the third still has the queue of
  // the second, so with `busy` false only the words about the queue are left. The fourth empties
  // that queue, and waiting for tokens outranks being busy.
  const cases: [work: Partial<ChatPanel>, cost: RegExp][] = [
    [{ busy: true }, /se detendrá.*«continúa»\.$/],
    [{ busy: true, queue }, /se detendrá.*se quedan guardados en el chat\.$/],
    [{ busy: false }, /seleccionado\? Los mensajes.*se quedan guardados en el chat\.$/],
    [{ queue: [], _waitingTokens: true }, /límite de uso.*cuando lo abras otra vez\.$/],
  ];
  const close = () => page.keyboard.press('Control+w');
  await page.locator('.panel textarea').first().focus();
  for (const [work, cost] of cases) {
    await set(0, work);
    await close();
    expect(await page.textContent('#confirmText')).toMatch(cost);
    // Neither the same key again nor the next one of a sentence agrees.
    await close();
    await page.keyboard.press('Enter');
    expect([await page.isVisible('#confirmClose'), await inView()]).toEqual([false, ['a', 'b', 'c']]);
  }

  await close();
  // The panel leaves by itself while its question is open. The yes then finds it gone and must not
  // close `b` in its place.
  await inside.evaluate(({ conversations: { chatState, closePanel } }) => closePanel(chatState.panels[0] as never));
  await page.click('#confirmYes');
  expect([await inView(), await toast()]).toEqual([['b', 'c'], expect.stringContaining('no se ha hecho nada')]);
  // `b` has no work, so it closes without a question, and with two panels in view this is not a
  // quit either.
  await close();
  expect(await inView()).toEqual(['c']);
});

test('deleting all takes the workspace that it was asked for, and empties its panels', async () => {
  const opened = await open(['a', 'b']);
  const { page, api, inView } = opened;
  await askToDeleteAll(opened);
  await page.click('#confirmCancel');
  expect(await api.calls('convDelete')).toEqual([]);

  await askToDeleteAll(opened);
  // The chats were picked before the question, so the yes still means those of `w1`, though `w2`
  // is in front by now. `c` goes too, without being in a panel.
  await switchTo(opened, 'w2');
  await page.click('#confirmYes');
  expect((await api.calls('convDelete')).flat()).toEqual(['a', 'b', 'c']);
  expect([await savedIds(opened), await inView()]).toEqual([['d'], ['d']]);
  // Deleting all clears panels instead of closing them, so both are still here, empty.
  await switchTo(opened, 'w1');
  expect(await inView()).toEqual([null, null]);
});

test('deleting all in a workspace spares the chats of no workspace that its history lists', async () => {
  // The folder of `suelto` belongs to no workspace. The history lists the chat all the same, which
  // makes the listed chats more than the ones meant.
  const opened = await open({ panels: ['a'], chats: [...CHATS, { id: 'suelto', folder: '/data/borrado' }] });
  await askToDeleteAll(opened);
  await opened.page.click('#confirmYes');
  expect([await savedIds(opened), await opened.toast()]).toEqual([
    ['d', 'suelto'],
    expect.stringContaining('uno a uno'),
  ]);
  // Now only `suelto` is listed and nothing is meant, so the notice comes without a question.
  await askToDeleteAll(opened);
  expect([await opened.page.isVisible('#confirmClose'), await savedIds(opened)]).toEqual([false, ['d', 'suelto']]);
});

test('in the manager view, deleting all spares the chats that are open nowhere', async () => {
  const opened = await open(['a', null]);
  await playView(opened, 'zuv');
  await askToDeleteAll(opened);
  await opened.page.click('#confirmYes');
  // `a` is open in a panel here and `d` in the other workspace, so both go. `b` and `c` are
  // listed, but open nowhere.
  expect(await savedIds(opened)).toEqual(['b', 'c']);
  expect(await opened.inView()).toEqual([null, null]);
  expect(await opened.panel(0).textContent()).toBe('');
});

test('before deleting, the question names the chats that it means and marks their panels', async () => {
  const opened = await open(['a', null, 'b']);
  const { page, inside, choose } = opened;
  // Reads names and marks before it cancels, as they belong to the open question, and leaves the
  // page free for the next one.
  const asked = async () => {
    const marks = await page.locator('.panel').evaluateAll((all) => all.map((el) => el.matches('.is-asked-about')));
    const names = await page.locator('#confirmNames li').allTextContents();
    await page.click('#confirmCancel');
    return [names, marks];
  };
  await choose(2, 'ctxDelete');
  expect(await page.textContent('#confirmText')).toContain('.zuv se quedan sus archivos adjuntos');
  expect(await asked()).toEqual([['b'], [false, false, true]]);
  await choose(1, 'ctxDelete');
  expect(await asked()).toEqual([['Nuevo chat'], [false, true, false]]);
  // `void` keeps the promise from being returned. Otherwise `evaluate` would wait for an answer
  // that only the later click gives.
  await inside.evaluate(({ conversations }) => void conversations.requestDeleteConv('a'));
  expect(await asked()).toEqual([['a'], [true, false, false]]);
  await askToDeleteAll(opened);
  // `c` is in no panel, so there are three names but only two marks.
  expect(await asked()).toEqual([
    ['a', 'b', 'c'],
    [true, false, true],
  ]);
});

test('a yes deletes the chat that it was asked about, not the one that its panel shows by then', async () => {
  const opened = await open(['a', 'b']);
  await opened.choose(0, 'ctxDelete');
  // Puts `c` into the panel that was asked about with `a`. The panel no longer matches, so the
  // delete goes by the id that was noted before the question.
  await opened.inside.evaluate(({ conversations: { chatState, loadConversation, convOf } }) =>
    loadConversation(chatState.panels[0] as never, convOf('c') as never),
  );
  await opened.page.click('#confirmYes');
  expect(await savedIds(opened)).toEqual(['b', 'c', 'd']);
  expect(await opened.inView()).toEqual(['c', 'b']);
});

test('a yes for an empty panel spares the chat that began to load in it meanwhile', async () => {
  const opened = await open([null, 'a']);
  await opened.choose(0, 'ctxDelete');
  // With the answer held back, `c` is still loading when the yes comes. The panel had no chat id
  // when it was asked about, so there is nothing to delete by id either.
  await opened.api.hold('convGet');
  await opened.startLoad(0, 'c');
  await opened.page.click('#confirmYes');
  expect(await opened.api.calls('convDelete')).toEqual([]);
  expect(await opened.toast()).toContain('no se ha hecho nada');
});

/**
 * The account is one of its own members, yet the question below names only the other one.
 */
const own = { members: ['eva@example.org', 'ana@example.org'], account: 'ana@example.org', rev: 1, owner: true };

test('whoever deletes chats that he shares withdraws them for the others, or deletes none', async () => {
  const shares = { a: { ...own, shareId: 's1' }, b: { ...own, shareId: 's2' }, c: { shareId: 's3', owner: false } };
  const stored = { shareUnitProjectV1: '1', zuvShares: JSON.stringify(shares) };
  const opened = await open({ panels: ['a', 'b'], stored });
  const { page, api, inside, choose, inView, toast } = opened;
  await api.always('shareService', { name: 'example.org', missing: '', email: 'ana@example.org', home: '' });
  const tick = page.locator('#confirmChoice');
  // What another person shared is only his copy.
  await inside.evaluate(({ conversations }) => void conversations.requestDeleteConv('c'));
  expect(await tick.isVisible()).toBe(false);
  await page.click('#confirmCancel');

  // The first withdrawal fails, so the second is not tried and no chat is deleted, not even one
  // that could have been withdrawn.
  await api.always('shareRevoke', { ok: false, error: 'http_0' });
  await askToDeleteAll(opened);
  expect(await tick.textContent()).toMatch(/^Retirar también los 2 chats que compartes con eva@example.org\./);
  await page.click('#confirmYes');
  await expect.poll(toast).toMatch(/^No se ha eliminado nada.*«a».*example.org no responde/);
  expect([await api.calls('shareRevoke'), await api.calls('convDelete')]).toEqual([[['s1']], []]);

  // Kept for the others.
  await choose(0, 'ctxDelete');
  // Takes the tick away, so `a` is deleted without a call to `shareRevoke`, which would still fail
  // here.
  await tick.click();
  await page.click('#confirmYes');
  expect(await inView()).toEqual(['b']);

  await api.hold('shareRevoke');
  await choose(0, 'ctxDelete');
  await page.click('#confirmYes');
  await expect.poll(toast).toBe('Retirando lo compartido…');
  // While the withdrawal is pending, `b` has to stay in the index; it goes only after the answer.
  expect(await savedIds(opened)).toEqual(['b', 'c', 'd']);
  await api.answer('shareRevoke', { ok: true });
  await expect.poll(() => savedIds(opened)).toEqual(['c', 'd']);
  // `s1` comes from the failed attempt and `s2` from `b`. Deleting `a` without the tick added
  // none.
  expect(await api.calls('shareRevoke')).toEqual([['s1'], ['s2']]);
});

test("deleting from a panel's menu closes it, saves no chat that never was, and tells of a refusal", async () => {
  const { page, api, inside, choose, inView, toast } = await open([null, 'a']);
  // Gives the empty panel a message that no save has seen, so a save on the way out would show up
  // as a `convUpsert`.
  await inside.evaluate(({ conversations }) => {
    conversations.chatState.panels[0]?.history.push({ role: 'user', content: 'Sin guardar' });
  });
  await api.always('convSaveMeta', { ok: false, error: 'store_read_only' });
  // The first round closes the new chat and leaves `a`. The second deletes `a` from the last
  // panel, which stays, empty. Each time one text field keeps the cursor.
  for (const left of ['a', null]) {
    await choose(0, 'ctxDelete');
    await page.click('#confirmYes');
    expect([await inView(), await page.locator('textarea:focus').count()]).toEqual([[left], 1]);
  }
  expect(await api.calls('convUpsert')).toEqual([]);
  expect(await toast()).toContain('No he podido guardar el borrado');
});

test('a chat that is deleted while it loads never arrives', async () => {
  const opened = await open([null]);
  await opened.api.hold('convGet');
  await opened.startLoad(0, 'c');
  await opened.choose(0, 'ctxDelete');
  await opened.page.click('#confirmYes');
  // The messages arrive after the delete, and must neither fill the panel nor bring `c` back into
  // the index.
  await opened.api.answer('convGet', [{ role: 'user', content: 'Hola' }]);
  expect([await savedIds(opened), await opened.inView()]).toEqual([['a', 'b', 'd'], [null]]);
});

// `loaded` decides the way of the delete: with the index it takes `convDelete` and `convSaveMeta`,
// without it `convDeleteSync` alone. `ok` is what the store answers to the call that counts.
test.each([
  ['refuses the index', true, false],
  ['never gave the index and deletes', false, true],
  ['never gave the index and refuses', false, false],
])('when the store %s, the user hears of a failure and of nothing else', async (_, loaded, ok) => {
  const { page, api, inside, toast } = await open(['a']);
  await api.always(loaded ? 'convSaveMeta' : 'convDeleteSync', { ok, error: 'store_read_only' });
  await inside.evaluate(({ conversations }, loaded) => {
    conversations.chatState._convsLoaded = loaded;
    void conversations.requestDeleteConv('c');
  }, loaded);
  await page.click('#confirmYes');
  expect(await toast()).toMatch(ok ? /^$/ : /No he podido guardar el borrado/);
  expect(await api.calls(loaded ? 'convDelete' : 'convDeleteSync')).toEqual([['c']]);
  // An index that was never loaded must not be written.
  expect(await api.calls('convSaveMeta')).toHaveLength(loaded ? 1 : 0);
});

test.each(['ctxDuplicate', 'ctxMerge'])('%s asks first, and does nothing once its panel has left', async (entry) => {
  const opened = await open(['a', 'b']);
  const { page, inside, choose, panel, inView, toast } = opened;
  const ask = async () => {
    await inside.evaluate(({ conversations: { chatState, toggleSelect, clearSelection } }) => {
      // The selection may be left from the round before, and toggling a selected panel would
      // deselect it.
      clearSelection();
      chatState.panels.slice(0, 2).forEach(toggleSelect);
    });
    await choose(0, entry);
  };
  await ask();
  expect(await inView()).toHaveLength(2);
  await page.click('#confirmYes');
  expect(await panel(2).textContent()).toContain('Hecho');

  await ask();
  // The other workspace takes both panels out of view, so the yes is refused and `w2` shows just
  // its own chat.
  await switchTo(opened, 'w2');
  await page.click('#confirmYes');
  expect(await inView()).toEqual(['d']);
  expect(await toast()).toContain('no se ha hecho nada');
});
