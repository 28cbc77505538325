// The directives by which an agent acts on other agents, chats and panels, as a user would.
import { _dirSig } from '../../agents/directives.ts';
import type { Directive } from '../reply-outcome.ts';
import { replaceOutsideCode } from '../visible.ts';
import { encodedDirective, fieldsOf, saidIn } from './directive.ts';
import { inject } from './inject.ts';
import { newAgent, route, sendToAgent } from './messages.ts';
import { noteOutcome } from './outcomes.ts';
import { closePanel, openPanels } from './panels.ts';
import { readAgent } from './read-agent.ts';
import { refused } from './refusals.ts';
import type { AgentWorld } from './world.ts';

export { workspaceCalled } from './workspaces.ts';
export type { Agent, AgentWish, AgentWorld, NewAgent } from './world.ts';

const TITLE_MAX = 80;

const renameChat = (world: AgentWorld): Directive =>
  encodedDirective({
    name: 'rename_chat',
    read: (text) => saidIn(fieldsOf(text).title)?.slice(0, TITLE_MAX),
    carryOut: (title, { host }) =>
      world.renameChat(host, title)
        ? `renamed chat to “${title}”`
        : refused('rename_chat', {
            refusal: 'this chat has no name of its own yet',
            told: 'aún no está guardado. Pídemelo otra vez.',
          }),
  });

const sleepWhenIdle = (world: AgentWorld): Directive => ({
  names: ['sleep_when_idle'],
  run(text, turn) {
    const rest = replaceOutsideCode(text, /@@ZUV:sleep_when_idle@@/g, '');
    if (rest === text) return text;
    world.sleepWhenIdle();
    noteOutcome(turn, _dirSig('sleep_when_idle'), '');
    return rest;
  },
});

/** The directives in the order of their effects, in which others stand between the three groups. */
export function createAgentDirectives(world: AgentWorld) {
  /** Keeps a directive to one kind of chat. Nobody takes it in another, so it is told as not done. */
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
      readAgent(world),
      forAgents(renameChat(world)),
    ],
    sleep: [sleepWhenIdle(world)],
    panels: [forAgents(openPanels(world)), forAgents(closePanel(world))],
  };
}
