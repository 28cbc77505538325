import { expect, test } from 'vitest';
import { chatPages, FOLDER, queued, talk } from '../../../../test/chat-page.ts';
import { lightConv } from '../../index-entry.ts';
import type { Conversation } from '../../records.ts';
import type { ChatPanel } from '../panels/panel.ts';

const open = chatPages();

test('a chat is named by its first message until it is given a name, and keeps a retried error on disk', async () => {
  const chat = await open({ chats: [] });
  await chat.act('persistConversation', 0);
  await chat.say(0, '  revisa   esto ');
  await chat.set(0, { _pendingTitle: 'x'.repeat(100) });
  await chat.say(0, 'más');
  await chat.set(0, { history: [{ role: 'assistant', content: '⚠ error', _retried: true }] });
  await chat.act('persistConversation', 0);
  expect(await chat.api.calls('convUpsert')).toMatchObject([
    [{ title: 'revisa esto', titleCustom: false, folder: FOLDER }],
    [{ title: 'x'.repeat(80), titleCustom: true }],
    [{ title: 'x'.repeat(80), lastError: 'error', state: 'errored' }],
  ]);
  expect(await chat.inside.evaluate(({ conversations }) => conversations.chatState.conversations)).toMatchObject([
    { lastError: '', state: 'clear' },
  ]);
});

test('a recovery copy makes any save a proven one, and goes only when it is proved', async () => {
  const note = { ...queued('q1'), _hidden: true };
  const key = 'zuvExecutionCheckpoint:a';
  const chat = await open({ stored: { [key]: JSON.stringify(note) } });
  await chat.api.hold('convUpsertSync');
  await chat.load(0, 'a', [note]);
  await chat.set(0, { _turnTaskUsers: [{ role: 'user', content: 'tarea', _taskExecution: 't1' }] });
  await chat.act('persistConversation', 0);
  await chat.api.answer('convUpsertSync', { ok: false, error: 'not_on_disk' });
  expect(await chat.stored(key)).toEqual(note);

  await chat.inside.evaluate(
    ({ conversations: { chatState, persistConversation } }, queue) =>
      void persistConversation(chatState.panels[0] as ChatPanel, {
        line: 'a|1',
        tasks: true,
        messages: queue,
        webCheckpoint: true,
      }),
    [queued('q1'), queued('q2')],
  );
  await chat.api.answer('convUpsertSync', { ok: true });
  expect(await chat.stored(key)).toBeNull();
  expect(await chat.api.calls('convUpsertSync')).toMatchObject([
    [{ verifyQueue: [note], verifyTasks: undefined }, undefined],
    [{ verifyQueue: [queued('q2'), note], verifyRk: 'a|1', verifyTasks: [{ id: 't1' }] }, { webCheckpoint: true }],
  ]);
});

test('a save that fails is told, leaves no stray rejection, and is made again before the panel closes', async () => {
  const chat = await open({ panels: 2, stored: { 'zuvExecutionCheckpoint:a': JSON.stringify(queued('q1')) } });
  await chat.api.hold('convUpsertSync');
  const uncaught: Error[] = [];
  chat.page.on('pageerror', (error) => uncaught.push(error));
  await chat.load(0, 'a', [queued('q1')]);
  await chat.say(0, 'nuevo');
  await chat.api.fail('convUpsertSync', 'roto');
  expect(await chat.toast()).toContain('No he podido guardar el chat');
  await chat.act('closePanel', 0);
  expect(await chat.api.calls('convUpsertSync')).toHaveLength(2);
  expect(uncaught).toEqual([]);
});

test('a failed save does not count for the chat that its panel has taken since', async () => {
  const chat = await open({ panels: 2 });
  await chat.load(0, 'a', talk('a1', 'a2'));
  await chat.api.hold('convUpsert');
  await chat.act('persistConversation', 0);
  await chat.load(0, 'b', talk('b1', 'b2'));
  await chat.api.fail('convUpsert', 'roto');
  expect(await chat.toast()).toContain('No he podido guardar el chat');
  await chat.act('closePanel', 0);
  expect(await chat.saves()).toEqual(['a: a1,a2']);
});

test('a save that the store wants whole does not bring back a chat that was deleted meanwhile', async () => {
  const chat = await open({ panels: 2 });
  await chat.load(0, 'a', talk('a1'));
  await chat.inside.evaluate(({ conversations: { chatState, deleteChat, persistConversation } }) => {
    const panel = chatState.panels[0] as ChatPanel;
    panel.history.push({ role: 'user', content: 'nuevo' });
    void persistConversation(panel);
    deleteChat(panel);
  });
  expect(await chat.api.calls('convDelete')).toEqual([['a']]);
  expect(await chat.saves()).toEqual([]);
});

test('a duplicate has its own name, lines and place in the saved layout, also while the index is missing', async () => {
  const chat = await open({ stored: { reviewedLines: JSON.stringify(['a|1']) } });
  const reply = { role: 'assistant', content: 'a2', appSummary: 'Hecho', appRk: 'a|1' };
  await chat.load(0, 'a', [...talk('a1'), reply, ...talk('sin respuesta')]);
  await chat.inside.evaluate(
    ({ conversations }) => Object.assign(conversations.chatState, { _convsLoaded: false }) && 0,
  );
  await chat.act('duplicateChat', 0);

  const [copy] = (await chat.api.calls('convUpsert')).at(-1) as [Conversation];
  expect(copy).toMatchObject({ title: 'a x2', titleCustom: true, messages: [{}, { appRk: `${copy.id}|1` }] });
  expect(await chat.panels()).toEqual(['a: a1,a2,sin respuesta', `${copy.id}: a1,a2`]);
  expect(await chat.page.locator('.app-action.reviewed').count()).toBe(2);
  expect((await chat.stored('workspaces'))[0].panels).toEqual(['a', copy.id]);
  expect(await chat.api.calls('convSaveMeta')).toEqual([]);
});

test('chats are merged into a new one, but none is copied while it loads', async () => {
  const chat = await open({ panels: 2 });
  const merge = () =>
    chat.inside.evaluate(({ conversations }) => conversations.mergeChats([...conversations.chatState.panels]));
  await chat.load(0, 'a', talk('hola', 'a2'));
  await chat.startLoad(1, 'b');
  await merge();
  await chat.act('duplicateChat', 1);
  expect([await chat.toast(), await chat.panels()]).toEqual([
    expect.stringContaining('abriendo'),
    ['a: hola,a2', '→b:'],
  ]);

  await chat.api.answer('convGet', talk('hola', 'b2'));
  await merge();
  const [[merged]] = (await chat.api.calls('convUpsert')) as [[Conversation]];
  expect(merged).toMatchObject({ title: 'a + b', titleCustom: true });
  expect(await chat.panels()).toEqual(['a: hola,a2', 'b: hola,b2', `${merged.id}: hola,a2,b2`]);
  expect((await chat.stored('workspaces'))[0].panels).toEqual(['a', 'b', merged.id]);
});

test('what waits for the user in a chat waits in none of its copies', async () => {
  const chat = await open({ panels: 2 });
  const reply = { role: 'assistant', content: 'a2', appSummary: 'Hecho', appRk: 'a|1' };
  await chat.load(0, 'a', [...talk('hola'), reply]);
  await chat.load(1, 'b', talk('hola', 'b2'));
  await chat.act('duplicateChat', 0);
  await chat.inside.evaluate(({ conversations: { chatState, mergeChats } }) =>
    mergeChats(chatState.panels.slice(0, 2)),
  );
  expect((await chat.panels()).map((text) => text.replace(/^.*: /, ''))).toEqual([
    'hola,a2',
    'hola,b2',
    'hola,a2',
    'hola,a2,b2',
  ]);
  expect(await chat.page.locator('#panels .app-action').count()).toBe(1);
  const summaries = await chat.inside.evaluate(({ conversations: { chatState, convOf } }) =>
    chatState.panels.slice(2).map(({ convId }) => convOf(convId)?.lastSummary),
  );
  expect(summaries).toEqual(['', '']);
});

test.each([
  [{ model: 'gpt-5.5' }, 'gpt-5.5', 'Modelo: OpenAI GPT-5.5'],
  [
    { model: 'grok:grok-4.5', _modeloDeTarjeta: 'grok:grok-4.5', _modeloPropio: 'gpt-5.5' },
    'gpt-5.5',
    'Modelo: OpenAI GPT-5.5',
  ],
  [{ _modeloAppPendiente: true }, undefined, ''],
])('a duplicate of an agent with %j runs on %s', async (source, model, pill) => {
  const chat = await open({ panels: 1 });
  await chat.load(0, 'a', talk('hola', 'a2'));
  await chat.set(0, source);
  await chat.act('duplicateChat', 0);
  const [[copy]] = (await chat.api.calls('convUpsert')) as [[Conversation]];
  expect(copy.model).toBe(model);
  expect(await chat.panel(1).locator('xpath=..').locator('.model-pill').textContent()).toBe(pill);
  const followsApp = await chat.inside.evaluate(({ conversations: { chatState, agenteConModeloDeLaApp } }) =>
    agenteConModeloDeLaApp(chatState.panels[1]?.convId ?? null),
  );
  expect(followsApp).toBe(model === undefined);
});

test('a copy does not wait after a restart either, which finds an older line in it', async () => {
  const chat = await open({ panels: 2 });
  const reply = (at: number) => ({ role: 'assistant', content: `a${at}`, appSummary: `Hecho ${at}`, appRk: `a|${at}` });
  await chat.load(0, 'a', [...talk('hola'), reply(1), ...talk('más'), reply(2)]);
  await chat.load(1, 'b', talk('hola', 'b2'));
  await chat.act('duplicateChat', 0);
  await chat.inside.evaluate(({ conversations: { chatState, mergeChats } }) =>
    mergeChats(chatState.panels.slice(0, 2)),
  );
  const saved = (await chat.api.calls('convUpsert')).map(([record]) => lightConv(record as Conversation));
  const copies = new Map(saved.map(({ id, lastSummary }) => [id, `${id}|${lastSummary}`]));
  expect([...copies.values()]).toEqual([expect.stringMatching(/Hecho 1$/), expect.stringMatching(/Hecho 1$/)]);
  expect(await chat.stored('reviewedLines')).toEqual([...copies.values()]);
});

test('a merged chat whose last line was accepted waits for nobody', async () => {
  const chat = await open({ panels: 2, stored: { reviewedLines: '["b|1"]' } });
  await chat.load(0, 'a', talk('hola', 'a2'));
  await chat.load(1, 'b', [...talk('hola'), { role: 'assistant', content: 'b2', appSummary: 'Hecho', appRk: 'b|1' }]);
  const state = await chat.inside.evaluate(({ board, conversations: { chatState, mergeChats } }) => {
    mergeChats([...chatState.panels]);
    return board.kbAgentPillState(chatState.panels.at(-1)?.convId);
  });
  expect(state).toBe('ok');
});

test('a merged chat leaves an order that is still being worked on to its agent', async () => {
  const chat = await open({ panels: 2 });
  await chat.load(0, 'a', talk('hola', 'a2'));
  await chat.load(1, 'b', talk('pinta', 'b2', 'publica'));
  await chat.inside.evaluate(({ conversations: { chatState, mergeChats }, turns }) => {
    mergeChats([...chatState.panels]);
    const merged = chatState.panels.at(-1) as ChatPanel;
    merged.input.value = 'resume';
    turns.turnRunner.sendMessage(merged);
  });
  await expect.poll(async () => (await chat.panels()).at(-1)).toMatch(/publica,resume$/);
});
