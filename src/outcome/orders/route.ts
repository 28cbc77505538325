// Work for another workspace.
import type { ChatHost } from '../../conversations/live/host.ts';
import { lastIsUnanswered } from '../../conversations/unanswered.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import { WAITS_THERE } from '../relays.ts';
import type { Directive } from '../reply-outcome.ts';
import { deliver } from './delivery.ts';
import { encodedDirective, fieldsOf, saidIn } from './order.ts';
import { called } from './targets.ts';
import type { AgentWorld } from './world.ts';

/** One that waits for tokens, say, has a task to finish first, and another task would end a long one. */
const isFree = ({ panel, history, plan }: ChatHost) =>
  !panel.busy &&
  !panel._finalizing &&
  panel.queue.length === 0 &&
  !lastIsUnanswered(history()) &&
  !PLAN_LARGO.enMarcha(plan());

/**
 * Takes a task to another workspace: to its first free agent, else into the queue of the first one, else to a new one.
 */
export const route = (world: AgentWorld): Directive =>
  encodedDirective({
    name: 'route',
    read(text) {
      const fields = fieldsOf(text);
      const [workspace, said] = [saidIn(fields.workspace), saidIn(fields.message)];
      return workspace && said ? { workspace, said } : undefined;
    },
    async carryOut({ workspace, said }, { host }) {
      const place = world.agentsOf(host, workspace);
      if (!place) return `⚠ route: there is no workspace ${called(workspace)}`;
      const name = called(place.workspace);
      // One that the user has stopped takes no message.
      const open = place.agents.filter((agent) => !world.isUserStopped(agent));
      const known = open.find(isFree) ?? open[0];
      const agent = known ?? world.openAgent(host, { workspace: place.workspace }).host;
      const { refusal, waits } = await deliver(world, host, agent, said);
      if (!refusal) return waits ? `queued a task for ${name}: ${WAITS_THERE}` : `routed a task to ${name}`;
      if (!known) world.dropAgent(agent);
      return `⚠ the task for ${name} was not delivered: ${refusal}`;
    },
  });
