// The page's side of the directives by which agents reach each other.

import { titleOf } from '../../../conversations/actions/listing.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import {
  allLivePanels,
  type ChatPanel,
  canClose,
  chatIdOf,
  chatState,
  closePanel,
  convOf,
  createPanel,
  hostOf,
  isSharedChat,
  liveChats,
  renameChat,
} from '../../../conversations/page/index.ts';
import { type AgentWorld, createAgentDirectives } from '../../../outcome/directives/index.ts';
import { outside } from '../outside.ts';
import { agentsOf, dropAgent, hasPlace, openAgent, panelsBeside } from './places.ts';
import { isOccupied, quietly } from './user.ts';

/** Every chat of the page has one of its panels. */
const panelOf = ({ panel }: ChatHost) => panel as ChatPanel;

function agentOf(panel: ChatPanel) {
  const chat = convOf(chatIdOf(panel));
  return { host: hostOf(panel), title: chat ? titleOf(chat) : '' };
}

function openPanels(count: number): void {
  for (let opened = 0; opened < count; opened++) createPanel();
}

const world: AgentWorld = {
  get clock() {
    return outside.clock;
  },

  hasPlace: (host) => hasPlace(panelOf(host)),
  agentsBeside: (caller) => panelsBeside(panelOf(caller)).map(agentOf),
  agentsOf(caller, wished) {
    const found = agentsOf(panelOf(caller), wished);
    if ('refusal' in found) return found;
    // Whoever shares a chat reads all that is said there, and nobody chose this one.
    const own = found.panels.filter((panel) => !isSharedChat(chatIdOf(panel)));
    return { workspace: found.workspace, agents: own.map(hostOf) };
  },
  sendInjectedMessage: (...delivery) => outside.runner.queue.sendInjectedMessage(...delivery),
  openAgent(caller, wish) {
    const opened = openAgent(panelOf(caller), wish);
    return 'refusal' in opened ? opened : { workspace: opened.workspace, host: hostOf(opened.panel) };
  },
  dropAgent: (agent) => dropAgent(panelOf(agent)),

  manager: () => liveChats()[0],
  // A chat that is still opening has no marks of its own yet.
  isUserStopped: (host) =>
    Boolean(convOf(chatIdOf(panelOf(host)))?.userStopped) || outside.runner.stops.isUserStopped(host),
  panelDrainOne: (host) => outside.runner.queue.panelDrainOne(host),

  chats: () => chatState.conversations.map((chat) => ({ id: chat.id, title: titleOf(chat) })),
  async newestMessages(chatId, count) {
    const open = allLivePanels().find(({ convId, _hydrating }) => convId === chatId && !_hydrating);
    return open ? open.history.slice(-count) : outside.api.convNewest(chatId, count);
  },
  renameChat(host, title) {
    const { turn: chatId } = host.keys();
    if (!chatId || !convOf(chatId)) return false;
    renameChat(chatId, title);
    return true;
  },

  openPanels: (count) => (isOccupied() ? quietly(() => openPanels(count)) : openPanels(count)),
  canClose: (host) => canClose(panelOf(host)),
  closePanel(host) {
    const panel = panelOf(host);
    const focused = document.activeElement;
    const isElsewhere = focused !== document.body && !panel.el.contains(focused);
    if (isElsewhere) quietly(() => closePanel(panel));
    else closePanel(panel);
  },

  sleepWhenIdle: () => outside.runner.watches.sleepWhenIdle(),
};

export const agentDirectives = createAgentDirectives(world);
