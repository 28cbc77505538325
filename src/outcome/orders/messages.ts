// An agent writes to another one, or has a new one begin.
import type { LiveChat } from '../../conversations/live/chat.ts';
import { WAITS_THERE } from '../relays.ts';
import type { Directive, ReplyTurn } from '../reply-outcome.ts';
import { deliver } from './delivery.ts';
import { encodedDirective, fieldsOf, saidIn, wordsOf } from './order.ts';
import { agentCalled, called } from './targets.ts';
import type { AgentWorld } from './world.ts';

/** The agents that a reply has opened. None of them is meant by "right". */
const openedBy = new WeakMap<ReplyTurn, LiveChat[]>();

export const sendToAgent = (world: AgentWorld): Directive =>
  encodedDirective({
    name: 'send_to_agent',
    read(text) {
      const { target, message } = fieldsOf(text);
      const said = saidIn(message);
      return said && (target ?? null) !== null ? { target: wordsOf(target), said } : undefined;
    },
    async carryOut({ target, said }, turn) {
      const agents = world.agentsBeside(turn.host);
      const neighbours = agents.filter(({ host }) => !openedBy.get(turn)?.includes(host.panel));
      const agent = agentCalled(agents, target, neighbours);
      if (!agent) return `⚠ send_to_agent: no agent ${called(target)} is open in this workspace`;
      const { refusal, waits } = await deliver(world, turn.host, agent.host, said);
      const name = called(agent.title || target);
      if (refusal) return `⚠ the message to ${name} was not delivered: ${refusal}`;
      return waits ? `queued a message for ${name}: ${WAITS_THERE}` : 'sent a message to another agent';
    },
  });

export const newAgent = (world: AgentWorld): Directive =>
  encodedDirective({
    name: 'new_agent',
    read(text) {
      const { task, title, workspace } = fieldsOf(text);
      const said = saidIn(task);
      return said ? { said, title: saidIn(title), workspace: saidIn(workspace) } : undefined;
    },
    async carryOut({ said, ...wish }, turn) {
      const agent = world.openAgent(turn.host, wish);
      openedBy.set(turn, [...(openedBy.get(turn) ?? []), agent.host.panel]);
      const { refusal, waits } = await deliver(world, turn.host, agent.host, said);
      if (refusal) {
        world.dropAgent(agent.host);
        return `⚠ no new agent was opened in ${called(agent.workspace)}: ${refusal}`;
      }
      if (!agent.isAsWished)
        turn.actions.push(
          `⚠ there is no workspace ${called(wish.workspace ?? '')}, so the new agent works in ${called(agent.workspace)}`,
        );
      return waits
        ? `opened a new agent with its task: ${WAITS_THERE}`
        : 'opened a new agent and started it from scratch';
    },
  });
