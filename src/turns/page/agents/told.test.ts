import { expect, test, vi } from 'vitest';
import { memoryChat } from '../../../../test/chat-host.ts';
import { memoryStorage } from '../../../../test/runner.ts';
import { type ChatPanel, chatState } from '../../../conversations/page/index.ts';
import { outside as outsideOfChats } from '../../../conversations/page/panels/outside.ts';
import { createTold } from './told.ts';

vi.stubGlobal('navigator', { platform: 'Linux' });

const shared = new Set<string | null>();
Object.assign(outsideOfChats, { share: { isShared: (id: string | null) => shared.has(id) } });

const panelOf = (convId: string | null, reqId?: string) =>
  Object.assign(memoryChat([], convId).panel as ChatPanel, { reqId });

const show = (...panels: ChatPanel[]) => chatState.panels.splice(0, Infinity, ...panels);

const call = (titles: Record<string, string>) =>
  Object.assign(chatState, { conversations: Object.entries(titles).map(([id, title]) => ({ id, title })) });

test('a turn knows its neighbours as it was told of them, however they stand and are called by then', () => {
  const outside = { storage: memoryStorage() };
  const told = createTold(outside);
  const [a, b, empty, cleared, caller] = [panelOf('a'), panelOf('b'), panelOf(null), panelOf(null), panelOf('c', 'r1')];
  const known = (page = told) => page.agents(caller).map(({ panel, title }) => [panel?.convId, title]);
  show(a, b, empty, cleared, caller);
  call({ a: 'Nóminas', b: 'Presupuesto', c: 'Yo' });
  told.note(caller, chatState.panels);

  // One is closed, another one called as it was, and both empty ones get a chat: a new one, and one from the history.
  call({ a: 'Nóminas', b: 'Nóminas', c: 'Yo', d: 'Nuevo', e: 'Viejo' });
  Object.assign(empty, { convId: 'd' });
  Object.assign(cleared, { convId: 'e', history: [] });
  show(caller, cleared, empty, b);
  const now = [
    [undefined, 'Nóminas'],
    ['b', 'Presupuesto'],
    ['d', ''],
    [undefined, ''],
    ['c', 'Yo'],
  ];
  expect(known()).toEqual(now);

  // After a start the new chat is known by its id, which the turn was never told.
  now[2] = [undefined, ''];
  expect(known(createTold(outside))).toEqual(now);
  expect(told.agents(panelOf('c', 'r2'))).toEqual([]);
});

test('an agent that is sent back to its reply finds each number as it was, and one that begins anew has new ones', () => {
  const outside = { storage: memoryStorage() };
  const [a, b, named, caller] = [panelOf('a'), panelOf('b'), panelOf(null), panelOf('c', 'r1')];
  Object.assign(named, { _pendingTitle: 'Compras' });
  const long = 'x'.repeat(300);
  call({ a: 'Nóminas', b: 'Plan', c: long });
  const listed = (told: ReturnType<typeof createTold>, ...panels: ChatPanel[]) =>
    told.note(caller, panels).map(({ panel, title }) => panel && title);
  expect(listed(createTold(outside), a, b, named, caller)).toEqual(['Nóminas', 'Plan', 'Compras', long]);

  caller.history.push(
    { role: 'assistant', content: '', _directiveIntent: { requestId: 'r1', scopes: [], names: [] } },
    { role: 'user', content: '', _system: true, _redrive: true },
  );
  caller.reqId = 'r2';
  const next = createTold(outside);
  expect(listed(next, caller, panelOf('d'), b)).toEqual([undefined, 'Plan', undefined, long, '']);
  expect(next.agents(caller)[0]).toMatchObject({ panel: undefined, title: 'Nóminas' });

  caller.history.push({ role: 'user', content: 'Otra cosa' });
  caller.reqId = 'r3';
  expect(listed(next, caller, b)).toEqual([long, 'Plan']);
});

test('a turn knows of whom it was told that others read the chat, until it is sent back', () => {
  const outside = { storage: memoryStorage() };
  const [a, b, caller] = [panelOf('a'), panelOf('b'), panelOf('c', 'r1')];
  show(a, b, caller);
  shared.add('a');
  createTold(outside).note(caller, [a, b]);
  shared.add('b');
  const known = () => createTold(outside).agents(caller);
  expect(known().map(({ wasShared }) => wasShared)).toEqual([true, false]);

  caller.history.push(
    { role: 'assistant', content: '', _directiveIntent: { requestId: 'r1', scopes: [], names: [] } },
    { role: 'user', content: '', _system: true, _redrive: true },
  );
  caller.reqId = 'r2';
  createTold(outside).note(caller, [a, b]);
  expect(known().map(({ wasShared }) => wasShared)).toEqual([true, true]);
});

test('what turns were told is forgotten after a hundred others', () => {
  const told = createTold({ storage: memoryStorage() });
  const turns = Array.from({ length: 101 }, (_turn, at) => panelOf('a', `r${at}`));
  for (const turn of turns) told.note(turn, [turn]);
  expect(turns.map((turn) => told.agents(turn).length)).toEqual([0, ...Array(100).fill(1)]);
});
