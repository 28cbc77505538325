// The directives by which an agent acts on other agents, chats and panels, as a user would.
import type { Directive } from '../reply-outcome.ts';
import { inject } from './inject.ts';
import { newAgent, sendToAgent } from './messages.ts';
import { closePanel, openPanels } from './panels.ts';
import { readAgent } from './read-agent.ts';
import { renameChat } from './rename.ts';
import { route } from './route.ts';
import { sleepWhenIdle } from './sleep.ts';
import type { AgentWorld } from './world.ts';

export type { Agent, AgentWish, AgentWorld, NewAgent } from './world.ts';

/** In the order of their effects, in which other directives stand between the three groups. */
export function createAgentDirectives(world: AgentWorld) {
  /** Nobody takes the directive in another chat, so it is told as not done. */
  const onlyIn =
    (hasPlace: boolean) =>
    (directive: Directive): Directive => ({
      ...directive,
      run: (text, turn) => (world.hasPlace(turn.host) === hasPlace ? directive.run(text, turn) : text),
    });
  const forAgents = onlyIn(true);
  const forManager = onlyIn(false);

  return {
    agents: [
      forAgents(inject(world)),
      forManager(route(world)),
      newAgent(world),
      sendToAgent(world),
      forAgents(readAgent(world)),
      forAgents(renameChat(world)),
    ],
    sleep: [sleepWhenIdle(world)],
    panels: [forAgents(openPanels(world)), forAgents(closePanel(world))],
  };
}
