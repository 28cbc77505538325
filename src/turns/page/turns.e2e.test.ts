/*
 * Plays whole turns through a page in the browser, with the test in the place of the main process.
 * A test writes into the first chat, which sends `requestTurn`, and that stays open until
 * `api.answer` settles it, so anything can be made to happen while the turn runs. What came of it
 * is read from the recorded bridge calls, from the saved messages and from what is on screen.
 * Calls that follow an answer in their own time are polled, and a test that expects nothing to
 * happen first waits for a sign that the turn is over, where there is one.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { type ChatPage, chatPages, FOLDER, talk } from '../../../test/chat-page.ts';
import type { ChatPanel } from '../../conversations/page/index.ts';
import type { ChatMessage, Conversation } from '../../conversations/records.ts';
import type { TurnRequest } from '../records.ts';

const open = chatPages();

/**
 * The first argument of each recorded call is the request; the list is in the order of the calls
 * and empty when no turn was asked for.
 */
const requests = async ({ calls }: Pick<ChatPage['api'], 'calls'>) =>
  (await calls('requestTurn')).map(([request]) => request as TurnRequest);

/**
 * `more` is spread last, so it can replace a default as well as add a field.
 */
const ran = (text: string, more = {}) => ({ ok: true, text, tokens: 0, trabajadoMs: 0, actions: [], ...more });

/** The chats a and b in view, each with two messages. `panel` shows a. */
async function twoChats() {
  const opened = await open(['a', 'b']);
  const { page, api, inside } = opened;
  // Gives each turn of these chats its working folder, which the requests then carry as `cwd`.
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  const input = page.locator('.panel textarea').first();
  return {
    ...opened,
    input,
    panel: await inside.evaluateHandle(({ conversations }) => conversations.chatState.panels[0] as ChatPanel),
    // `fill` replaces what the field holds, so a draft from an earlier step does not end up in the
    // message.
    async write(text: string) {
      await input.fill(text);
      await input.press('Enter');
    },
    /** What the last save of a holds beyond those two. */
    async saved(): Promise<ChatMessage[]> {
      // The two channels are joined one after the other, so the last entry of this list need not
      // be the latest save.
      const saves = [...(await api.calls('convUpsertSync')), ...(await api.calls('convUpsert'))];
      const chats = saves.map(([chat]) => chat as Conversation).filter(({ id }) => id === 'a');
      // Length stands in for time, since a chat here only grows: with saves of 3, 4 and 4 messages
      // the second 4 is taken, and two messages remain after the slice. Without any save the
      // maximum is -Infinity, nothing matches, and the result is empty.
      const longest = Math.max(...chats.map(({ messages = [] }) => messages.length));
      return chats.findLast(({ messages }) => messages?.length === longest)?.messages?.slice(2) ?? [];
    },
    /** Holds the sign-ins back as after the start. Answers the way to let them arrive. */
    async holdSignIns() {
      await api.always('subscriptionsState', {});
      // `void` keeps the evaluation from waiting for the refresh, which cannot finish before
      // `authInfo` is answered; awaiting it would block the test.
      await inside.evaluate(({ accounts }) => void accounts.refreshModels());
      return () => api.answer('authInfo', {});
    },
  };
}

test('a message is saved before it is answered, and the engine learns how its reply was stored', async () => {
  const { api, write, saved } = await twoChats();
  await write('Trabaja');
  // The turn has no answer yet at this point, so the save found here was made before any reply.
  expect(await saved()).toMatchObject([{ role: 'user', content: 'Trabaja' }]);
  const { reqId, cwd, convId } = (await requests(api))[0] ?? {};
  expect([cwd, convId]).toEqual([FOLDER, 'a']);

  await api.answer('requestTurn', ran('Añadido'));
  // The hash covers the bare reply text, so the expected value is worked out here apart from the
  // page's own code.
  const digest = createHash('sha256').update('Añadido').digest('hex');
  await expect.poll(() => api.calls('replyStored')).toEqual([['a', digest, reqId]]);
  // The exact list also rules out a second "busy" or a repeated release for one turn.
  expect(await api.calls('setBusy')).toEqual([[true], [false]]);
});

test('a chat that belongs to no workspace needs no folder', async () => {
  const { api, panel, inside, write } = await twoChats();
  // Swaps the entry of the first panel for a copy whose `folder` gives undefined. The old entry
  // goes first, or the panel would be listed twice. `wsResolve` would still answer with a folder,
  // so an undefined `cwd` shows that none was filled in.
  await inside.evaluate(({ conversations }, own) => {
    const { chatState, hostOf, addChat } = conversations;
    chatState.panels.splice(chatState.panels.indexOf(own), 1);
    addChat({ ...hostOf(own), panel: own, isLive: false, folder: () => undefined });
  }, panel);
  await write('Reparte');
  await expect.poll(async () => (await requests(api)).map(({ cwd }) => cwd)).toEqual([undefined]);
});

test('a message of the user lifts the stop that a chat was imported with', async () => {
  const { api, inside, write } = await twoChats();
  // The mark is set straight on the conversation, past the runner, as an import would leave it.
  // `void` keeps the whole conversation from being sent back to the test.
  await inside.evaluate(({ conversations }) => void Object.assign(conversations.convOf('a') ?? {}, { userStopped: 1 }));
  await write('Sigue');
  // The save must carry an explicit null: a field that is merely absent would not match here.
  expect((await api.calls('convUpsertSync')).at(-1)?.[0]).toMatchObject({ id: 'a', userStopped: null });
  expect(await api.calls('requestTurn')).toHaveLength(1);
});

// Each row holds a name, the answer of the engine and what the saved reply must contain. The first
// text is a blank and a line break, so a reply counts as empty by its content and not by its
// length.
test.each([
  [
    'an empty reply after work was done',
    ran(' \n', { actions: ['Editing a.ts'] }),
    { content: expect.stringMatching(/^⚠ Terminé sin escribir respuesta/) },
  ],
  [
    'an error that the user must read',
    { ok: false, error: '⚠ Caído', actions: ['Editing a.ts'], needsUser: true },
    { content: expect.stringContaining('Caído'), toolActions: ['Editing a.ts'], _unsafe: true, safeToReplay: false },
  ],
  [
    'a cut without a reason',
    ran('A med', { aborted: true, abortReason: null }),
    { content: expect.stringMatching(/^⚠ Interrumpido.*no informó del motivo/), aborted: true },
  ],
])('%s is shown and saved, and frees the chat', async (_name, answer, ending) => {
  const { api, page, write, saved } = await twoChats();
  await write('Trabaja');
  await api.answer('requestTurn', answer);
  // A note to the agent may stand below it.
  expect((await saved()).findLast(({ role }) => role === 'assistant')).toMatchObject(ending);
  expect(await page.locator('.panel').first().locator('.msg').last().textContent()).toContain('⚠');
  // Neither the line of progress nor the stop button may be left, or the chat would still look
  // busy.
  expect(await page.locator('.status-line, .sendBtn.stop').count()).toBe(0);
});

const LEAVINGS = ['close', 'move', 'delete'] as const;

/**
 * The panel travels as a handle and arrives in the page as the object itself, which the functions
 * there need. Only the move is awaited.
 */
const leave = ({ inside, panel }: Awaited<ReturnType<typeof twoChats>>, way: (typeof LEAVINGS)[number]) =>
  inside.evaluate(
    async ({ conversations }, { panel, way }) => {
      if (way === 'close') conversations.closePanel(panel);
      else if (way === 'move') await conversations.moverAOtroEspacio(panel, 'w2');
      else conversations.deleteChat(panel);
    },
    { panel, way },
  );

test.each(LEAVINGS)('a reply that comes after a %s is neither shown nor saved', async (way) => {
  const opened = await twoChats();
  const { api, page, write } = opened;
  await write('Trabaja');
  await leave(opened, way);
  await api.answer('requestTurn', ran('Tardía'));
  // The abort must name the very request that was sent, so leaving a chat stops its own turn.
  expect((await api.calls('abort')).map(([reqId]) => reqId)).toEqual([(await requests(api))[0]?.reqId]);
  // Saves and screen are joined into one string, so a single check fails if the late reply turns
  // up in either.
  expect(JSON.stringify(await api.calls('convUpsert')) + (await page.textContent('#panels'))).not.toContain('Tardía');
  expect((await api.calls('setBusy')).at(-1)).toEqual([false]);
});

test.each(LEAVINGS)('after a %s, a message that still waited for the sign-ins is not sent', async (way) => {
  const opened = await twoChats();
  // The sign-ins must be held before the message is written, or the turn would not be caught
  // waiting for them.
  const signInsArrive = await opened.holdSignIns();
  await opened.write('Trabaja');
  await leave(opened, way);
  await signInsArrive();
  // A turn that waits already counts as busy. Its release is the sign that the wait has ended, so
  // the check for no request below does not come too early.
  await expect.poll(() => opened.api.calls('setBusy')).toEqual([[true], [false]]);
  expect(await opened.api.calls('requestTurn')).toEqual([]);
});

test('a message that is stopped during that wait is not sent, and the chat says who stopped it', async () => {
  const { api, page, write, holdSignIns, saved } = await twoChats();
  const signInsArrive = await holdSignIns();
  await write('Trabaja');
  // The stop button has to be there during the wait, before any request has gone out.
  await page.getByRole('button', { name: 'Detener' }).click();
  await signInsArrive();
  await expect.poll(async () => (await saved()).at(-1)?.content).toContain('lo detuviste tú');
  expect(await api.calls('requestTurn')).toEqual([]);
});

test('a turn that was asked for while a closed chat came back runs once, and as what it was', async () => {
  const { api, inside, input, page } = await twoChats();
  // The draft tells the two composers apart at the end: the field of the other chat stays empty.
  await input.fill('Borrador');
  await inside.evaluate(({ conversations: { chatState, closePanel } }) => chatState.panels.slice(0, 1).map(closePanel));
  // With the stored chat held back, the reopened panel has no full history yet, so a turn asked
  // for now must be put off.
  await api.hold('convGet');
  const wishes = await inside.evaluate(({ conversations, turns }) => {
    conversations.runUndo();
    const [panel] = conversations.chatState.panels;
    panel?.history.push({ role: 'user', content: 'Encargo' });
    // Asks twice on purpose: both wishes must end in the one that is kept, and in one request.
    for (const _ of [1, 2]) if (panel) turns.turnRunner.start(panel, { automatic: true });
    return panel?._runAfterHydrate;
  });
  expect([wishes, await api.calls('requestTurn')]).toEqual([{ automatic: true }, []]);
  await api.answer('convGet', talk('Hola', 'Hecho'));
  await expect.poll(async () => (await requests(api)).length).toBe(1);
  await page.locator('.panel textarea').last().focus();
  await api.answer('requestTurn', ran('Lista'));
  // An automatic turn leaves the cursor alone. Had it moved to the chat that ran, the focused
  // field would hold the draft.
  expect(await page.locator('textarea:focus').inputValue()).toBe('');
});

test('a turn that an earlier page began goes on in its chat, and a new one begins at its start', async () => {
  // Both chats have an old start of 1, so it shows afterwards which of them began anew.
  const pctStarts = '{"a":1,"b":1}';
  const { api, inside, page, stored } = await open({ panels: ['a', 'b'], stored: { pctStarts }, resumes: true });
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  const progress = { tokens: 1, summary: 'Editando a.ts' };
  await api.always('leftTurns', [{ reqId: 'r', convId: 'a', state: 'running', startedAt: 1, actions: [], progress }]);
  await inside.evaluate(async ({ conversations, turns }) => {
    // The left turns are loaded first, because resuming a chat looks for its turn among them.
    await turns.loadLeftTurns();
    turns.turnRunner.maybeResume(conversations.chatState.panels[0] as ChatPanel);
  });
  expect(await page.textContent('.panel .status-line')).toContain('Editando a.ts');

  await page.locator('.panel textarea').last().fill('Otra');
  await page.keyboard.press('Enter');
  await expect.poll(async () => (await requests(api)).map(({ convId }) => convId)).toEqual(['b']);
  // The resumed chat keeps its 1, while the new turn in b has written a later time.
  expect(await stored('pctStarts')).toEqual({ a: 1, b: expect.toSatisfy((start: number) => start > 1) });

  // The page did not send this turn itself, so its end comes through `turnAnswer` and not as the
  // answer of `requestTurn`.
  await api.answer('turnAnswer', ran('Terminada'));
  await expect.poll(() => page.locator('.panel').first().textContent()).toContain('Terminada');
  await expect.poll(() => api.calls('turnStored')).toEqual([['r']]);
});

test.each([
  ['goes to the composer', 'waits', 'TEXTAREA'],
  ['stays away from text that is being selected', 'selects', 'BODY'],
  ['stays in the chat of somebody who reads by keyboard', 'reads', 'DIV'],
])('when a turn ends, the cursor %s', async (_name, user, focused) => {
  const { api, page, write } = await twoChats();
  await write('Trabaja');
  if (user === 'reads') await page.keyboard.press('Shift+F6');
  else await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  if (user === 'selects') {
    await page.evaluate(() =>
      getSelection()?.selectAllChildren(document.querySelector('.msg.assistant .md') as Element),
    );
  }
  await api.answer('requestTurn', ran('Lista'));
  // The confirmation shows that the end of the turn has been handled; only then does the place of
  // the cursor mean anything.
  await expect.poll(() => api.calls('turnStored')).toHaveLength(1);
  const seen = await page.evaluate(() => [document.activeElement?.tagName, String(getSelection()).trim()]);
  expect(seen).toEqual([focused, user === 'selects' ? 'Hecho' : '']);
});

test('whoever names a chat when its turn ends goes on writing the name', async () => {
  const { api, page, write } = await twoChats();
  await write('Trabaja');
  await page.locator('.messages').first().click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Renombrar' }).click();
  // The name is typed in two halves around the end of the turn. If the cursor were taken or the
  // field drawn anew, the second half would be lost and "Mi nombre" could not come out.
  await page.keyboard.type('Mi ');
  await api.answer('requestTurn', ran('Lista'));
  await expect.poll(() => api.calls('turnStored')).toHaveLength(1);
  await page.keyboard.type('nombre');
  expect(await page.inputValue('.panel-rename-in')).toBe('Mi nombre');
});

test('another model takes up an unanswered message, but neither a running turn nor an answered one', async () => {
  const { api, inside, panel, saved } = await twoChats();
  const choose = (model: string) =>
    inside.evaluate(({ conversations }, { panel, model }) => conversations.setPanelModel(panel, model), {
      panel,
      model,
    });
  // Put straight into the history, the message stands unanswered without a turn having been
  // started for it.
  await panel.evaluate(({ history }) => history.push({ role: 'user', content: 'Cortada' }));
  // Only this first choice finds an unanswered message at rest. The second meets a running turn
  // and the third an answered message, so one request remains, with the first model.
  await choose('gpt-uno');
  await choose('gpt-dos');
  await api.answer('requestTurn', ran('Lista'));
  await choose('gpt-tres');
  expect((await requests(api)).map(({ model, modelPinned }) => [model, modelPinned])).toEqual([['gpt-uno', true]]);
  expect(await saved()).toMatchObject([{ content: 'Cortada' }, { content: 'Lista' }]);
});

test('a compaction during the turn stands before the reply, on screen as in the store', async () => {
  const { api, page, write, saved } = await twoChats();
  await write('Trabaja');
  await api.emit('onCompacted', { convId: 'a' });
  await api.answer('requestTurn', ran('Lista'));
  // Only the first word of each message is compared, which is enough to tell the order.
  expect((await saved()).map(({ content }) => content.split(' ')[0])).toEqual(['Trabaja', '⟦COMPACT_NOTE⟧', 'Lista']);
  expect(await page.textContent('.compact-note + .msg')).toContain('Lista');
});

test('a message does not leave without the file that is still being pasted', async () => {
  const { api, input, write, saved, toast } = await twoChats();
  await input.evaluate((field) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([''], 'plan.pdf'));
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
  });
  // The clipboard has given its path, but `attachFromPath` is still open, so the paste is only
  // half done when Enter is pressed.
  await api.answer('clipFiles', ['/home/plan.pdf']);
  await write('Mira');
  expect([await input.inputValue(), await api.calls('requestTurn')]).toEqual(['Mira', []]);
  expect(await toast()).toContain('aún se está guardando');

  await api.answer('attachFromPath', { ok: true, name: 'plan.pdf', path: '/copies/plan.pdf' });
  await input.press('Enter');
  // `text` keeps what was typed, while `content` ends with the path of the copy and not with that
  // of the original.
  expect(await saved()).toMatchObject([{ text: 'Mira', content: expect.stringMatching(/\n- \/copies\/plan\.pdf]$/) }]);
});

test('a message stays in the composer while another chat is on its way to the panel', async () => {
  const { api, input, write, startLoad } = await twoChats();
  // Held before the load starts, so the panel is still between two chats when the message is
  // written.
  await api.hold('convGet');
  await startLoad(0, 'c');
  await write('¿Para quién?');
  expect([await input.inputValue(), await api.calls('requestTurn')]).toEqual(['¿Para quién?', []]);
});
