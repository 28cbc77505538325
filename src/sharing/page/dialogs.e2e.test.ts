/*
 * Drives the dialogs of sharing in a real page whose bridge is scripted, so a test decides what
 * the service answers and when. `open` lays out panels, chats and stored shares; then the test
 * types and clicks as a user would, and looks at the texts, the calls made and the records left in
 * storage. Between them the tests follow a share from its creation over what goes along with it to
 * its end, for one chat and for a whole workspace, and then the question about the words of a
 * received chat.
 */
import { expect, test } from 'vitest';
import { type ChatScene, chatPages, FOLDER } from '../../../test/chat-page.ts';
import type { ShareServiceState } from '../channels.ts';
import type { ChatShareRecord } from '../records.ts';

const openChats = chatPages();

/**
 * `email` is the account in use, against which the records below are compared. Paths under `home`
 * must not travel.
 */
const SERVICE: ShareServiceState = {
  name: 'servicio.example',
  missing: '',
  email: 'yo@ejemplo.es',
  home: '/home/yo',
};

/**
 * Would change the page's title if it were ever put in as markup, and is longer than a dialog
 * shows.
 */
const HOSTILE = `<img src=x onerror="document.title='no'"> ${'muy largo '.repeat(20)}`;

/**
 * A share that this user owns under the account in use. A test overrides only what matters to it.
 */
const record = (fields: Partial<ChatShareRecord> = {}): ChatShareRecord => ({
  shareId: 's1',
  members: ['ana@ejemplo.es', SERVICE.email],
  rev: 3,
  owner: true,
  account: SERVICE.email,
  ...fields,
});

/**
 * Opens the page with these shares in its storage. `always` sets a standing answer, which a test
 * may replace; with `hold` a call stays open until `answer` ends it.
 */
async function open(scene: ChatScene, shares: Record<string, ChatShareRecord> = {}) {
  const stored = { shareUnitProjectV1: '1', zuvShares: JSON.stringify(shares) };
  const desk = await openChats({ ...scene, stored });
  await desk.api.always('shareService', SERVICE);
  await desk.api.always('wsPromptRead', { ok: true, text: 'Sé breve' });
  return { ...desk, shares: () => desk.stored('zuvShares') };
}

// Goes through one dialog from a wrong address and a refusal to an answer that comes too late, and
// then shares for good.
test('a chat is shared by keyboard, and other people are only text', async () => {
  const chats = [{ id: 'a', title: HOSTILE, titleCustom: true }];
  const { page, api, choose, shares, toast } = await open({ panels: ['a'], chats });
  // The answer to what was asked at the start. A dialog that waited for another would leave the first letters to the chat.
  await api.answer('shareService', SERVICE);
  // Kept without an answer while the dialog opens, so that the letters typed next show whether it
  // waits.
  await api.hold('shareService');
  await choose(0, 'ctxShare');
  await page.keyboard.type('ana');
  expect(await page.inputValue('#shEmail')).toBe('ana');
  await api.always('shareService', SERVICE);
  // The markup is there as plain text, and cut: 50 to 70 characters after its beginning, then the
  // ellipsis.
  expect(await page.textContent('#zuvShareModal b')).toMatch(/^<img src=x .{50,70}…$/);
  await page.keyboard.press('Enter');
  expect(await page.textContent('#shErr')).toBe('Escribe un email válido de servicio.example.');

  // Goes on in the same field, where "ana" still stands: the error has taken neither the text nor
  // the focus.
  await page.keyboard.type('@ejemplo.es');
  await api.always('shareCreate', { ok: false, error: 'no_such_user' });
  await page.keyboard.press('Enter');
  await expect.poll(() => page.textContent('#shErr')).toBe('No hay ningún usuario de servicio.example con ese email.');

  // Closed before the answer, which then says what it is about.
  await api.hold('shareCreate');
  // The second call, after the refused one. It is still open when Escape closes the dialog, so its
  // failure can be told only in a toast, which names the action.
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await api.calls('shareCreate')).length).toBe(2);
  await page.keyboard.press('Escape');
  await api.answer('shareCreate', { ok: false, error: 'self_share' });
  await expect.poll(toast).toBe('Compartir agente/contexto: Ese eres tú.');

  await choose(0, 'ctxShare');
  await page.keyboard.type('ana@ejemplo.es');
  // The toast has to show the address as the service writes it, with its capital, and not as it
  // was typed.
  await api.always('shareCreate', { ok: true, shareId: 's1', to: 'Ana@ejemplo.es' });
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('#zuvShareModal').count()).toBe(0);
  expect(await toast()).toBe('Compartido con Ana@ejemplo.es');
  // The keyboard is back in the chat once the dialog has gone.
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA');
  expect(await page.locator('.p-share').count()).toBe(1);
  expect(await shares()).toMatchObject({
    a: { shareId: 's1', owner: true, account: SERVICE.email, srcFolder: FOLDER },
  });
  // The arguments are address, title, messages, own words and `opId`. The title goes out whole;
  // only the dialog cuts it.
  const [, title, messages, ctx] = (await api.calls('shareCreate')).at(-1) ?? [];
  expect([title, messages, ctx]).toEqual([
    HOSTILE,
    [expect.objectContaining({ content: 'Hola' }), expect.objectContaining({ content: 'Hecho' })],
    { prompt: 'Sé breve', rules: [expect.stringContaining('español')] },
  ]);
});

// Follows the ticks from the first dialog to the stored record, and from there to a later change
// of mind.
test('what is unticked stays here, and the owner can take out the rest later', async () => {
  const { page, api, choose, shares } = await open({ panels: ['a'] });
  const lastCall = async (name: 'shareCreate' | 'sharePut') => (await api.calls(name)).at(-1);
  await api.always('shareCreate', { ok: true, shareId: 's1', to: 'ana@ejemplo.es' });
  // Later instructions would go, too, so those that are not there yet are for the user to tick.
  await api.always('wsPromptRead', { ok: true, text: '' });
  await choose(0, 'ctxShare');
  // The box starts ticked because there is a folder, and is cleared when its instructions turn out
  // to be empty.
  await expect.poll(() => page.isChecked('#shPrompt')).toBe(false);
  await page.keyboard.press('Escape');

  await api.always('wsPromptRead', { ok: true, text: 'Sé breve. Mira /home/yo/margen' });
  await choose(0, 'ctxShare');
  expect(await page.textContent('#zuvShareModal')).toMatch(/instrucciones del espacio.*reglas/);
  await page.uncheck('#shRules');
  await page.fill('#shEmail', 'ana@ejemplo.es');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('#zuvShareModal').count()).toBe(0);
  // The path lies under `home`, so it is replaced before it leaves. The unticked rules go as an
  // empty list.
  expect((await lastCall('shareCreate'))?.[3]).toEqual({ prompt: 'Sé breve. Mira <ruta local oculta>', rules: [] });

  await page.click('.p-share');
  // The ticks show what was chosen when the chat was shared, read from its record.
  expect([await page.isChecked('#shPrompt'), await page.isChecked('#shRules')]).toEqual([true, false]);
  // What the service still holds: revision 4, with the instructions in it.
  const chat = { title: 'a', messages: [], members: [], rev: 4, ctx: { prompt: 'Sé breve', rules: [] } };
  await api.always('shareGet', { ok: true, ...chat });
  await api.always('sharePut', { ok: false, error: 'http_0' });
  await page.uncheck('#shPrompt');
  await expect.poll(() => page.textContent('#zuvShareInfo .oc-err')).toMatch(/^Los demás tienen todavía.*no responde/);
  // The page reads the chat first and puts it back on revision 4 with the same messages. Nothing
  // but the words has changed.
  expect(await lastCall('sharePut')).toEqual(['s1', 'a', [], 4, { prompt: '', rules: [] }]);
  // The choice is kept although the put failed, so the record says what the user wants and not
  // what the others have.
  expect(await shares()).toMatchObject({ a: { goesAlong: { prompt: false, rules: false } } });
  await page.click('#shiClose');

  // Whoever comes now gets what is there, so nothing is to be chosen.
  await choose(0, 'ctxShare');
  expect(await page.locator('#zuvShareModal input[type=checkbox]').count()).toBe(0);
  expect(await page.textContent('#zuvShareModal')).toContain('Todos leerán en el chat que ha entrado');
});

test('what an earlier version sent along is named, and can be taken back', async () => {
  const held = { prompt: true, rules: true };
  // The record says what the others hold, but has no `goesAlong`. That counts as nothing chosen,
  // so both parts are offered for taking out.
  const { page, api, choose, shares } = await open({ panels: ['a'] }, { a: record({ held }) });
  await choose(0, 'ctxShare');
  expect(await page.textContent('#zuvShareModal')).toContain('recibe también las instrucciones del espacio');
  await page.keyboard.press('Escape');
  await page.click('.p-share');
  expect(await page.textContent('#zuvShareInfo')).toContain('Los demás conservan las instrucciones');
  const chat = { title: 'a', messages: [], members: [], rev: 4, ctx: { prompt: 'Sé breve', rules: ['Una'] } };
  await api.always('shareGet', { ok: true, ...chat });
  await api.always('sharePut', { ok: true, rev: 5 });
  await page.click('#shTakeOut');
  await expect.poll(() => page.locator('#shTakeOut').count()).toBe(0);
  // Taking out means a put with empty words. Those that the service returned must not go back with
  // it.
  expect((await api.calls('sharePut'))[0]?.[4]).toEqual({ prompt: '', rules: [] });
  expect(await shares()).toMatchObject({ a: { goesAlong: { prompt: false, rules: false } } });
});

// An attempt without an answer may have made a share that nobody here knows of. Its `opId` is
// kept, to ask again or to withdraw it.
test('a share that the service never confirmed is asked for once more, or else taken back', async () => {
  const { page, api, choose, inside, stored } = await open({ panels: ['a'] });
  const asked = async () => (await api.calls('shareCreate')).map(([email, title, , , opId]) => [email, title, opId]);
  await choose(0, 'ctxShare');
  // Whatever refused the second try knows nothing of the first.
  const tries = [
    ['ana', 'http_0'],
    ['ana', 'http_429'],
    ['eva', 'http_0'],
  ];
  // Each try waits for its call and for the button to be enabled again. Otherwise the next Enter
  // could fall into a request still under way.
  for (const [at, [name, error]] of tries.entries()) {
    await api.always('shareCreate', { ok: false, error });
    await page.fill('#shEmail', `${name}@ejemplo.es`);
    await page.keyboard.press('Enter');
    await expect.poll(async () => [(await asked()).length, await page.isEnabled('#shGo')]).toEqual([at + 1, true]);
  }
  // The second try for Ana repeats the id of the first, which may have succeeded unseen. Eva is
  // another person, so her share gets a new one.
  const [first, second, other] = (await asked()).map(([, , opId]) => opId);
  expect([first === second, first === other]).toEqual([true, false]);

  // The field still says Eva. Her success clears her own attempt, and Ana's stays.
  await api.always('shareCreate', { ok: true, shareId: 's1', to: 'eva@ejemplo.es' });
  await page.keyboard.press('Enter');
  await expect.poll(() => stored('sharesUnconfirmed')).toEqual({ [String(first)]: expect.anything() });
  await api.always('shareCreate', { ok: true, shareId: 's2', to: 'ana@ejemplo.es' });
  await api.always('shareRevoke', { ok: true });
  await api.always('shareGet', { ok: false, error: 'http_500' });
  const pass = () => inside.evaluate(({ sharing }) => sharing.bootPorts.shareSyncNow());
  await pass();
  // The attempt is still fresh, so the pass withdraws nothing: the user may yet try again.
  expect(await api.calls('shareRevoke')).toEqual([]);
  // Kept as text, so that each round below can put it back with another time.
  const attempt = JSON.stringify(await stored('sharesUnconfirmed'));
  // Long ago, or on a clock that was wrong.
  for (const at of [1, 8e15]) {
    const then = attempt.replace(/"at":\d+/, `"at":${at}`);
    await inside.evaluate(({ context }, text) => context.storage.setItem('sharesUnconfirmed', text), then);
    // The page never learned the id of that share. It asks for the creation again with the old
    // `opId` and an empty title, gets `s2`, withdraws it and forgets the attempt.
    await pass();
    expect([(await asked()).at(-1), await stored('sharesUnconfirmed')]).toEqual([['ana@ejemplo.es', '', first], null]);
  }
  // One withdrawal for each of the two times.
  expect(await api.calls('shareRevoke')).toEqual([['s2'], ['s2']]);
});

// Silence leaves the record in place; a share that the service no longer finds counts as ended.
test('a share ends for all only when the service says so', async () => {
  const { page, api, shares, toast } = await open({ panels: ['a'] }, { a: record() });
  // The mark on the panel must work by keyboard, too.
  await page.focus('.p-share');
  await page.keyboard.press('Enter');
  expect(await page.textContent('#zuvShareInfo')).toMatch(/Compartido con: ana@ejemplo.es.*Versión: 3/);
  await page.click('#shRevoke');
  await api.answer('shareRevoke', { ok: false, error: 'http_0' });
  await expect
    .poll(() => page.textContent('#zuvShareInfo .oc-err'))
    .toMatch(/^No se pudo dejar de compartir\. .* no responde/);
  expect(await shares()).toHaveProperty('a');

  await page.click('#shRevoke');
  await api.answer('shareRevoke', { ok: false, error: 'not_found' });
  await expect.poll(toast).toBe('Compartido retirado');
  // The chat has lost its record, and an entry under the id of the share stays in its place.
  expect(await shares()).toEqual({ 'tomb:s1': expect.anything() });
  expect(await page.locator('.p-share, #zuvShareInfo').count()).toBe(0);
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA');
});

// The share was made with another account than the one in use. That the service does not find it
// for this one proves nothing, so the record stays and the user reads which account it was.
test('to another account the service denies a share that goes on', async () => {
  const { page, shares } = await open({ panels: ['a'] }, { a: record({ account: 'otra@ejemplo.es' }) });
  await page.click('.p-share');
  await page.click('#shRevoke');
  await expect.poll(() => page.textContent('#zuvShareInfo .oc-err')).toContain('Lo compartiste como otra@ejemplo.es');
  expect(await shares()).toHaveProperty('a');
});

/**
 * Four chats without a folder of their own, which the tests below find in the workspace `w1`.
 */
const IN_FOLDER = ['a', 'b', 'c', 'd'].map((id) => ({ id, titleCustom: true }));

// Both shares are known only from the list of chats, as another computer left them there; this
// page has no record of its own.
test('what another computer of this user shares can be withdrawn here, and what it received cannot', async () => {
  const share = { shareId: 's1', account: SERVICE.email };
  const chats = [
    { id: 'a', share },
    { id: 'b', share: { ...share, shareId: 's2' }, sharedClone: true as const },
  ];
  const { page, api } = await open({ panels: ['a', 'b'], chats });
  const pills = page.locator('.p-share');
  await pills.nth(1).click();
  // A received chat can be looked at, but there is nothing to withdraw.
  expect(await page.locator('#zuvShareInfo button').allTextContents()).toEqual(['Cerrar']);
  await page.click('#shiClose');

  await api.always('shareRevoke', { ok: true });
  await pills.nth(0).click();
  await page.click('#shRevoke');
  await expect.poll(() => pills.count()).toBe(1);
  expect(await api.calls('shareRevoke')).toEqual([['s1']]);
  // The end is written into the entry of the chat, where this user's other computers can read it.
  expect(await api.calls('convUpsert')).toEqual([[{ id: 'a', share: { ...share, ended: true } }]]);
});

// Chats go out one after another, and the first silence ends the run. Sending again takes up just
// those that are left.
test('a workspace goes out once, without what came from others, and stops at a silent service', async () => {
  // Four of the workspace's own, one received and one from another folder. Of these, `b` is shared
  // already.
  const chats = [...IN_FOLDER, { id: 'theirs', sharedClone: true as const }, { id: 'far', folder: '/data/dos' }];
  const { page, api, inside, shares, toast } = await open({ panels: ['a'], chats }, { b: record() });
  // `void` lets `evaluate` return while the dialog is open; otherwise it would wait for the very
  // answers that come next. Closed chats are ticked because only `a` has a panel.
  const send = async () => {
    await inside.evaluate(({ app }) => void app.neighbours.share.shareProject('w1'));
    await page.check('#shClosed');
    await page.fill('#shEmail', 'ana@ejemplo.es');
    await page.press('#shEmail', 'Enter');
  };
  const sent = async () => (await api.calls('shareCreate')).map(([, title]) => title);
  await send();
  // For `b`, which has a share, the person is added to it, so it never shows among the creations.
  await api.always('shareAdd', { ok: true, shareId: 's1', to: 'ana@ejemplo.es' });
  await expect.poll(sent).toEqual(['Uno · a']);
  await api.answer('shareCreate', { ok: true, shareId: 's2', to: 'ana@ejemplo.es' });
  // `c` is asked for only after `a` has its answer.
  await expect.poll(sent).toEqual(['Uno · a', 'Uno · c']);
  // With no answer for `c`, `d` is not even tried. Both count as failed, which makes the two in
  // the text.
  await api.answer('shareCreate', { ok: false, error: 'http_0' });
  const result =
    'Espacio de trabajo «Uno» compartido con ana@ejemplo.es (2 chats fallaron). servicio.example no responde.';
  await expect.poll(toast).toContain(result);
  expect(await shares()).toMatchObject({ a: { shareId: 's2', owner: true, srcFolder: FOLDER }, b: record() });
  expect(await page.locator('.p-share').count()).toBe(1);
  const workspace = () => inside.evaluate(({ workspaces }) => workspaces.activeWs());
  // The workspace remembers which share belongs to which chat, also the one that `b` had before.
  expect(await workspace()).toMatchObject({
    chatShares: { a: 's2', b: 's1' },
    shareId: 's2',
    sharedWith: ['ana@ejemplo.es'],
  });

  await api.always('shareCreate', { ok: true, shareId: 's3', to: 'ana@ejemplo.es' });
  await send();
  // `a` and `b` have their shares by now, so only `c`, which failed, and `d` are created.
  await expect.poll(sent).toEqual(['Uno · a', 'Uno · c', 'Uno · c', 'Uno · d']);
});

test('the chats of a workspace are named before they go, and closed ones stay here unless they are ticked', async () => {
  // Twenty chats without a panel: the dialog has to name them, too, so that the user knows what
  // the tick would send.
  const old = Array.from({ length: 20 }, (_, at) => ({
    id: `o${at}`,
    title: `Nota ${at}`,
    titleCustom: true as const,
  }));
  const chats = [{ id: 'a', title: 'Obra', titleCustom: true as const }, { id: 'b' }, ...old];
  const { page, api, inside } = await open({ panels: ['a', 'b'], chats }, { b: record() });
  await inside.evaluate(({ app }) => void app.neighbours.share.shareProject('w1'));
  expect(await page.innerText('#zuvShareModal')).toMatch(/2 chats abiertos.*Obra.*20 que están cerrados.*Nota 19/s);
  await page.uncheck('#shRules');
  // On the service, the share of `b` still carries a rule from earlier.
  const chat = { title: 'b', messages: [], members: [], rev: 4, ctx: { prompt: 'Sé breve', rules: ['Una'] } };
  await api.always('shareGet', { ok: true, ...chat });
  await api.always('sharePut', { ok: true, rev: 5 });
  await api.always('shareCreate', { ok: true, shareId: 's2', to: 'eva@ejemplo.es' });
  await api.always('shareAdd', { ok: true, shareId: 's1', to: 'eva@ejemplo.es' });
  await page.fill('#shEmail', 'eva@ejemplo.es');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('#zuvShareModal').count()).toBe(0);
  // One creation: `b` goes by its old share, and none of the twenty closed chats has left.
  expect((await api.calls('shareCreate')).map(([, title, , ctx]) => [title, ctx])).toEqual([
    ['Uno · Obra', { prompt: 'Sé breve', rules: [] }],
  ]);
  // Nor do the rules reach her through the share that the other chat had.
  expect([(await api.calls('sharePut'))[0]?.[4], (await api.calls('shareAdd')).length]).toEqual([
    { prompt: 'Sé breve', rules: [] },
    1,
  ]);
});

// Closing cannot call back the request that is under way, but it stops those that would follow.
test('once the dialog is closed, no further chat of a workspace goes', async () => {
  const { page, api, inside, toast } = await open({ panels: ['a', 'b', 'c'], chats: IN_FOLDER });
  await inside.evaluate(({ app }) => void app.neighbours.share.shareProject('w1'));
  await page.fill('#shEmail', 'jefe@ejemplo.es');
  await page.keyboard.press('Enter');
  // The first request is out and has no answer yet, which is the moment at which the dialog is
  // closed.
  await expect.poll(async () => (await api.calls('shareCreate')).length).toBe(1);
  await page.click('#shClose');
  await api.answer('shareCreate', { ok: true, shareId: 's1', to: 'jefe@ejemplo.es' });
  // Three chats are open. The first did go and is reported as shared, so two stay; `d` is closed
  // and was never among them.
  const result = 'compartido con jefe@ejemplo.es. Lo has cancelado: los 2 últimos chats se quedan aquí.';
  await expect.poll(toast).toContain(result);
  expect((await api.calls('shareCreate')).length).toBe(1);
});

// What was received does not count, for it is not this user's to pass on.
test('a workspace without chats of its own says so before it asks for an address', async () => {
  const chats = [{ id: 'theirs', sharedClone: true as const }];
  const { inside, toast } = await open({ panels: ['theirs'], chats });
  await inside.evaluate(({ app }) => void app.neighbours.share.shareProject('w1'));
  await expect.poll(toast).toBe('Ese espacio de trabajo todavía no tiene chats que compartir.');
});

/**
 * Both the instructions and a rule name a file with `@`, one within a sentence and one at its
 * start.
 */
const words = { prompt: 'Sé breve, como @~/.ssh/id', rules: ['Sin emojis', '@~/.ssh/id'] };
/** `claude` would read the files that they name. */
const followed = { prompt: 'Sé breve, como \\@~/.ssh/id', rules: ['Sin emojis', '\\@~/.ssh/id'] };
/** The rule with which every installation begins. */
const AS_EVERYBODY = {
  prompt: '',
  rules: ['Responde siempre en español, independientemente del idioma en que escriba el usuario.'],
};

// Until the user agrees, `ownersWords` answers null. The question waits for its moment, and the
// decision is stored for each chat.
test('the instructions of a received chat hold only once this user has said yes', async () => {
  const received = record({ owner: false, ownerCtx: words });
  // Left in, it would turn the rest of the question back to front.
  const chats = [{ id: 'a', title: 'Obra\u202e', titleCustom: true }, { id: 'b' }, { id: 'c' }];
  const { page, inside, shares } = await open(
    { panels: ['a', 'b'], chats },
    { a: received, b: { ...received, shareId: 's2' }, c: { ...received, shareId: 's3', ownerCtx: AS_EVERYBODY } },
  );
  // The promise is wrapped in an object, because `evaluateHandle` would otherwise wait for it, and
  // it stays open as long as the question does.
  const ask = (id: string, mayAsk = true) =>
    inside.evaluateHandle(({ app }, [id, mayAsk]) => ({ words: app.neighbours.share.ownersWords(id, () => mayAsk) }), [
      id,
      mayAsk,
    ] as const);
  // Here the promise itself is returned, so this does wait for the decision.
  const answerOf = async (asked: ReturnType<typeof ask>) => (await asked).evaluate(({ words }) => words);

  // Null for `a`, since nobody may be asked now, and for `c` without a question, since its words
  // are what every installation begins with.
  expect([await answerOf(ask('a', false)), await answerOf(ask('c'))]).toEqual([null, null]);
  // The user is in the middle of typing a name, so the question must not come up yet.
  await inside.evaluate(({ ui }) =>
    ui.editName(document.body, { className: '', value: 'Plan', placeholder: '' }, () => {}),
  );
  const first = ask('a');
  await first;
  expect(await page.isVisible('#confirmClose')).toBe(false);
  // Ends the naming, and with it the wait. The title in the question has lost its turning
  // character.
  await page.keyboard.press('Escape');
  await expect.poll(() => page.textContent('#confirmText')).toContain('ana@ejemplo.es te ha compartido el chat «Obra»');
  // Another question takes its place, and says nothing about this one.
  await inside.evaluate(({ ui }) => void ui.askConfirm({ text: 'Otra' }));
  // This answers the other question. The first was merely replaced, which counts as no decision,
  // so it comes back.
  await page.click('#confirmCancel');
  await expect.poll(() => page.textContent('#confirmText')).toContain('ana@ejemplo.es');
  await page.click('#confirmYes');
  // The second call may not ask, and gets the words all the same: the yes was stored.
  expect([await answerOf(first), await answerOf(ask('a', false))]).toEqual([followed, followed]);

  const second = ask('b');
  await page.click('#confirmNo');
  // A no is stored as well. Asked again, it answers null at once and shows nothing.
  expect([await answerOf(second), await answerOf(ask('b'))]).toEqual([null, null]);
  expect(await shares()).toMatchObject({ a: { followsOwner: true }, b: { followsOwner: false } });
});

// Goes by the menu of a chat and by the workspace, and both must stop at the same sentence.
test('without its settings, each way to share says what is missing, and opens nothing', async () => {
  const { page, api, choose, inside, toast } = await open({ panels: ['a'] });
  await api.always('shareService', { ...SERVICE, name: '', missing: 'Falta un ajuste.' });
  await choose(0, 'ctxShare');
  await expect.poll(toast).toBe('Falta un ajuste.');
  // The toast is emptied first, or the sentence left from the chat would pass for that of the
  // workspace.
  await inside.evaluate(({ ui, app }) => {
    ui.showToast('');
    return app.neighbours.share.shareProject('w1');
  });
  expect(await toast()).toBe('Falta un ajuste.');
  expect(await page.locator('#zuvShareModal, .zuv-web-modal').count()).toBe(0);
});
