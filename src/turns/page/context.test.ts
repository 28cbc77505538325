import { expect, test, vi } from 'vitest';
import { memoryChat } from '../../../test/chat-host.ts';
import { manualClock } from '../../../test/clock.ts';
import { storedLoop } from '../../../test/loops.ts';
import { agentHost } from '../../conversations/page/agent-host.ts';
import { type ChatPanel, chatState } from '../../conversations/page/index.ts';
import { serveAgents } from '../../conversations/page/panels/hosts.ts';
import { outside as aroundChats } from '../../conversations/page/panels/outside.ts';
import type { SkillEntry } from '../../skills/channels.ts';
import { workspaceState } from '../../workspaces/page/index.ts';
import { waits } from '../waits.ts';
import { buildWorkspacesContext, startContext, turnContext } from './context.ts';
import { outside } from './outside.ts';

vi.stubGlobal('navigator', { platform: 'Linux' });
serveAgents(agentHost);

const panelOf = (convId: string | null) => memoryChat([], convId).panel as ChatPanel;

test('only the first turns wait for the skills, once, and later ones find them', async () => {
  const clock = manualClock();
  const asked: ((skills: SkillEntry[] | Promise<never>) => void)[] = [];
  const answer = (...names: string[]) =>
    asked.at(-1)?.(names.map((dir) => ({ dir, category: '', origin: 'propia' }) as SkillEntry));
  const api = {
    webMode: false,
    zuvRoot: async () => ({ skills: '/data/.zuv/skills' }),
    skillsList: () => new Promise((resolve) => asked.push(resolve)),
    onDashChanged: vi.fn<(listener: () => void) => void>(),
  };
  Object.assign(outside, { api, clock, directives: [], loops: { list: () => [] } });
  const installed = async () => /Currently installed: (.*)/.exec(await turnContext(panelOf(null)))?.[1];
  startContext();

  const hasty = installed();
  await clock.advance(waits.context - 1);
  expect(await hasty).toBeUndefined();
  expect(await installed()).toBeUndefined();

  answer('uno');
  await clock.advance(0);
  expect(await installed()).toBe('uno');

  // The next question comes by itself, and holds no turn.
  await clock.advance(60_000);
  expect(await installed()).toBe('uno');
  answer('uno', 'dos');
  await clock.advance(0);
  expect(await installed()).toBe('uno, dos');

  // A burst of changes is one question.
  const { length } = asked;
  for (let change = 0; change < 20; change++) api.onDashChanged.mock.calls[0]?.[0]();
  await clock.advance(5000);
  expect(asked).toHaveLength(length + 1);
  asked.at(-1)?.(Promise.reject(new Error('gone')));
  await clock.advance(0);
  expect(await installed()).toBe('uno, dos');
});

test('agents and chats are told as they stand now, also out of view', async () => {
  const chats = [
    { id: 'a', title: 'Tienda', folder: '/data/uno' },
    { id: 'b', title: 'Precios', folder: '/data/dos' },
    { id: 'c', title: 'Suelto' },
  ];
  const spaces = [
    { id: 'w1', name: 'Uno', folder: '/data/uno', panels: ['a'] },
    { id: 'w2', name: 'Dos', folder: '/data/dos', panels: ['b'] },
    { id: 'w3', name: 'Tres', panels: ['c', 'gone'] },
  ];
  const [inView, left, fresh] = [panelOf('a'), panelOf('b'), panelOf(null)];
  Object.assign(chatState, { conversations: chats });
  chatState.panels.push(inView);
  Object.assign(workspaceState, { WORKSPACES: spaces, activeWsId: 'w1' });
  workspaceState.wsCache.set('w2', { panels: [fresh, left], rowCounts: [], rowFr: [], colFrByRow: [] });

  const loops = ['/data/uno', '/data/gone', null].map((folder) => storedLoop({ folder }));
  Object.assign(outside, { loops: { list: () => loops } });
  Object.assign(aroundChats, { share: { isShared: () => false } });

  const context = await turnContext(inView);
  expect(context).toContain('"Docs" [workspace Uno, 30min, on]; "Docs" [workspace ?, 30min, on]; "Docs" [global, ');
  expect(context).toContain('\n\n[OTHER CHATS:');
  expect(await turnContext(left)).toContain('\n\n[OTHER AGENTS open in this workspace: 1:"Agente vacío". ');
  expect(buildWorkspacesContext().split('\n').slice(1, -1)).toEqual([
    '• "Uno" — folder: /data/uno | chats: "Tienda" | open agents: "Tienda"',
    '• "Dos" — folder: /data/dos | chats: "Precios" | open agents: (empty agent), "Precios"',
    '• "Tres" — folder: (none) | chats: "Suelto" | open agents: "Suelto", (empty agent)',
  ]);
});
