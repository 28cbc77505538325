// What an agent orders of other agents, of chats and of panels, as a user would.
import type { Directive } from '../reply-outcome.ts';
import { inject } from './inject.ts';
import { newAgent, sendToAgent } from './messages.ts';
import { closePanel, openPanels } from './panels.ts';
import { readAgent } from './read-agent.ts';
import { renameChat } from './rename.ts';
import { sleepWhenIdle } from './sleep.ts';
import type { AgentWorld } from './world.ts';

export type { Agent, AgentWish, AgentWorld, NewAgent } from './world.ts';

/** In the order of their effects, in which other orders stand between the three groups. */
export const createAgentOrders = (world: AgentWorld) => ({
  agents: [inject, newAgent, sendToAgent, readAgent, renameChat].map((order): Directive => order(world)),
  sleep: [sleepWhenIdle(world)],
  panels: [openPanels(world), closePanel(world)],
});
