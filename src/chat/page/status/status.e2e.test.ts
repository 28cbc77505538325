import { expect, test } from 'vitest';
import { type ChatScene, chatPages, FOLDER } from '../../../../test/chat-page.ts';
import type { ChatPanel } from '../../../conversations/page/index.ts';
import type { Conversation } from '../../../conversations/records.ts';
import type { ProgressEvent } from '../../../turns/records.ts';

const open = chatPages();

/** Two panels at work on `r1` and `r2`, for the chats `c1` and `c2`, under a clock that stands still. */
async function twoTurns(scene: ChatScene = {}) {
  const opened = await open({ panels: 2, chats: [{ id: 'c1' }, { id: 'c2' }], ...scene });
  const { page, api, inside } = opened;
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(1_000_000);
  const panels = await inside.evaluateHandle(({ chat, conversations }) => {
    conversations.chatState.panels.forEach((panel, index) => {
      const reqId = `r${index + 1}`;
      Object.assign(panel, { convId: `c${index + 1}`, reqId, model: 'claude-opus-9' });
      chat.setPanelBusy(panel, true);
      chat.registerProgress(reqId, panel);
      chat.showStatus(panel);
    });
    return { first: conversations.chatState.panels[0], second: conversations.chatState.panels[1] } as Record<
      'first' | 'second',
      ChatPanel
    >;
  });
  return {
    ...opened,
    panels,
    progress: (event: Partial<ProgressEvent>) => api.emit('onProgress', { tokens: 0, ...event }),
    shown: (part: string) => page.locator(`${part}:visible`).allTextContents(),
  };
}

test('each chat gets its own progress, and nobody that of an unknown, cleared or replaced request', async () => {
  const { inside, api, page, panels, progress, shown } = await twoTurns();
  await progress({ reqId: 'r1', summary: 'Lee <b>a</b> @@ZUV:done:1@@', tokens: 3 });
  await progress({ reqId: 'r2', summary: 'Escribe' });
  await progress({ reqId: 'r1', label: 'Thinking…', tokens: 9 });
  await inside.evaluate(({ chat }, { first, second }) => {
    chat.clearProgress('r1', second);
    chat.clearProgress('r2', second);
    chat.registerProgress('old', first);
  }, panels);
  for (const reqId of [undefined, '__proto__', 'r2', 'old']) await progress({ reqId, summary: 'Ajeno', models: ['X'] });
  expect(await shown('.status-summary')).toEqual(['Lee <b>a</b>', 'Escribe']);
  expect(await panels.evaluate(({ first, second }) => [first._lastModels, second._lastStatus])).toEqual([
    undefined,
    'Escribe',
  ]);

  await progress({ reqId: 'r1', summary: '@@ZUV:half' });
  await page.clock.runFor(2400);
  expect(await shown('.status-summary')).toEqual(['Escribe']);
  expect(await shown('.zuv-thinking')).toEqual(['25% Procesando', '13% Procesando']);
  expect(await api.calls('latenciaMarca')).toEqual([
    ['r1', 'T7_primer_token'],
    ['r1', 'T8_pintado'],
  ]);
});

test('the models of a turn add up, its own first, and an empty list credits none', async () => {
  const { inside, progress, shown } = await twoTurns();
  const credited = () => inside.evaluate(({ conversations }) => conversations.convOf('c1')?.lastModels);
  for (const models of [['GPT-5'], ['Claude Opus', ''], ['GPT-5'], undefined]) await progress({ reqId: 'r1', models });
  expect(await shown('.status-model')).toEqual([
    'Redezod implicados: Claude Opus, GPT-5',
    'Modelo implicado: Claude Opus 9',
  ]);
  expect(await credited()).toEqual(['Claude Opus', 'GPT-5']);
  await progress({ reqId: 'r1', models: [] });
  expect(await credited()).toBeNull();
  await progress({ reqId: 'r1', models: ['GPT-5'] });
  expect(await credited()).toEqual(['GPT-5']);
});

test('an event that repeats what is shown writes nothing', async () => {
  const { page, progress } = await twoTurns();
  const event = { reqId: 'r1', summary: 'Lee', models: ['Claude Opus'] };
  await progress(event);
  const writes = await page.evaluateHandle(() => {
    const records: MutationRecord[] = [];
    const everything = { subtree: true, childList: true, attributes: true, characterData: true };
    new MutationObserver((news) => records.push(...news)).observe(document, everything);
    return records;
  });
  await progress(event);
  expect(await writes.evaluate(({ length }) => length)).toBe(0);
});

test('the line stands above the queue, and counts a long task while that is open', async () => {
  const planLargo = { abierto: true, titulo: 'Fichas', hechos: 3, total: 20 } as never;
  const { inside, panels, progress, shown } = await twoTurns({ chats: [{ id: 'c1', planLargo }] });
  await inside.evaluate(
    ({ ui }, { first }) => first.messages.replaceChildren(ui.create('div', { className: 'queued' })),
    panels,
  );
  await progress({ reqId: 'r1' });
  expect(await shown('.status-line:has(+ .queued) .status-plan')).toEqual(['Tarea: Fichas — 3/20']);
  await inside.evaluate(({ chat, conversations }, { first }) => {
    Object.assign(conversations.convOf('c1')?.planLargo ?? {}, { abierto: false });
    chat.pintaPlan(first);
  }, panels);
  expect(await shown('.status-plan')).toEqual([]);
});

test('a line that was out of view comes back up to date and alive', async () => {
  const { page, panels, progress, shown } = await twoTurns();
  const place = await panels.evaluateHandle(({ first }) => {
    const place = document.createElement('div');
    first.el.replaceWith(place);
    return place;
  });
  await progress({ reqId: 'r1', summary: 'Sigue', models: ['GPT-5'] });
  await page.clock.runFor(180_000);
  await panels.evaluate(({ first }, place) => place.replaceWith(first.el), place);
  await page.clock.runFor(2400);
  expect((await shown('.status-line'))[0]).toBe('48% CocinandoSigueModelo implicado: GPT-5');
});

test('a stop is shown until the turn ends, whatever progress still arrives', async () => {
  const { inside, page, panels, progress, shown } = await twoTurns();
  await inside.evaluate(({ chat }, { first }) => chat.abortMessage(first), panels);
  await progress({ reqId: 'r1', models: ['GPT-5'] });
  await page.clock.runFor(8000);
  expect(await shown('.zuv-thinking')).toEqual(['4% Deteniendo', '4% Generando']);
});

test('a run that began before a restart goes on, and none outlives its turn when the panel changed its chat', async () => {
  const { inside, panels, shown } = await twoTurns({ stored: { pctStarts: '{"c1":820000}' } });
  expect(await shown('.status-pct')).toEqual(['48%', '0%']);
  const stored = await inside.evaluate(({ chat, context }, { first }) => {
    first.convId = null;
    chat.clearStatus(first);
    chat.setPanelBusy(first, false);
    return context.storage.getItem('pctStarts');
  }, panels);
  expect(stored).toBe('{"c2":1000000}');
  expect(await shown('.status-pct')).toEqual(['0%']);
});

test('new activity keeps the end in view, but not for a user who reads further up', async () => {
  const { inside, page, panels, progress } = await twoTurns();
  await inside.evaluate(({ ui }, { first, second }) => {
    for (const [panel, above] of [
      [first, 100],
      [second, 600],
    ] as const) {
      const { messages } = panel;
      const tall = ui.create('div');
      tall.style.minHeight = '3000px';
      messages.prepend(tall);
      messages.scrollTop = messages.scrollHeight - messages.clientHeight - above;
      panel.stick = false;
    }
  }, panels);
  for (const reqId of ['r1', 'r2']) await progress({ reqId, summary: 'Lee' });
  await page.clock.runFor(50);
  const atEnd = await panels.evaluate((both) =>
    Object.values(both).map(({ messages }) => messages.scrollHeight - messages.clientHeight - messages.scrollTop < 2),
  );
  expect(atEnd).toEqual([true, false]);
});

test('a compaction is noted once, above the running turn, and only in a chat whose history is at hand', async () => {
  const { api, panels } = await twoTurns();
  await panels.evaluate(({ first, second }) => {
    first.history.push({ role: 'user', content: 'Hola' });
    second._hydrating = true;
  });
  for (const convId of ['c1', 'c1', 'c2', 'closed', '__zuv_manager__', undefined])
    await api.emit('onCompacted', { convId });
  const seen = await panels.evaluate(({ first, second }) => ({
    lengths: [first.history.length, second.history.length],
    aboveLine: first.statusEl?.previousElementSibling?.textContent,
  }));
  expect(seen).toEqual({ lengths: [2, 0], aboveLine: expect.stringContaining('Chat compactado automáticamente') });
  await expect
    .poll(() => api.calls('convUpsert'))
    .toMatchObject([
      [
        {
          id: 'c1',
          messages: [
            { content: 'Hola' },
            { role: 'assistant', content: expect.stringMatching(/^⟦COMPACT_NOTE⟧ \[The app/) },
          ],
        },
      ],
    ]);
});

test("the manager's compaction goes into its own history", async () => {
  const { api, stored } = await open({ panels: 1 });
  for (const convId of ['__zuv_manager__', '__zuv_manager__', 'other']) await api.emit('onCompacted', { convId });
  expect(await stored('zuvHistory')).toEqual([{ role: 'assistant', content: expect.any(String) }]);
});

test('between two tries the line says why a task rests, and when it goes on, above the messages that wait', async () => {
  const { page, api, enter } = await open(['a', 'b']);
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  await page.clock.install();
  const input = page.locator('.panel textarea').first();
  const write = async (text: string) => {
    await input.fill(text);
    await input.press('Enter');
  };
  const line = () => page.locator('.status-line:has(+ .queued) > div').allTextContents();
  const fail = () => api.answer('requestTurn', { ok: false, error: 'fetch failed' });

  await write('Trabaja');
  for (const seconds of [8, 16, 32, 64, 128]) {
    await fail();
    await expect.poll(() => page.locator('.status-next').count()).toBe(1);
    await page.clock.runFor(seconds * 1000);
  }
  await fail();
  await write('Después');
  await expect.poll(line).toEqual(['reintento en 5 min', 'fetch failed']);
  await enter('w2');
  expect(await page.locator('.status-next').count()).toBe(0);
  await page.clock.runFor(60_000);
  await enter('w1');
  expect(await line()).toEqual(['reintento en 4 min', 'fetch failed']);

  await page.getByText('dirigir ahora').click();
  await expect.poll(() => page.locator('.status-next').count()).toBe(0);
  expect((await api.calls('requestTurn')).length).toBe(7);
});

test('a chat that is loaded anew into its own panel goes on waiting for its limit to lift', async () => {
  const { page, api, saves, startLoad } = await open(['a']);
  await api.always('wsResolve', { ok: true, folder: FOLDER });
  const input = page.locator('.panel textarea').first();
  await input.fill('Trabaja');
  await input.press('Enter');
  await api.answer('requestTurn', { ok: false, error: "You've hit your usage limit, resets in 30 min" });
  const next = page.locator('.status-next');
  await expect.poll(() => next.allTextContents()).toEqual(['reintento en 30 min']);
  await expect.poll(saves).toContainEqual(expect.stringMatching(/Trabaja$/));
  const [record] = (await api.calls('convUpsert')).at(-1) ?? [];
  await api.always('convGet', (record as Conversation).messages);
  await (await startLoad(0, 'a'))();
  expect(await next.allTextContents()).toEqual(['reintento en 30 min']);
});
