// Tells the manager, who may be asked for it, how all agents stand: also those whose workspace is hidden or rests.
import { rowOf } from '../../overview/agent.ts';
import { agentStates } from '../../overview/agent-states.ts';
import { loopAgentCard } from '../../overview/loop-agent.ts';
import { outside } from '../outside.ts';
import { loopAgentFacts, overviewFacts } from './facts.ts';

export function buildAgentStates(): string {
  const now = outside.clock.now();
  const spaces = overviewFacts().spaces.map(({ name, agents }) => ({
    space: name,
    rows: agents.map((agent) => rowOf(agent, now)),
  }));
  return agentStates([...spaces, { rows: loopAgentCard(loopAgentFacts(), now)?.rows ?? [] }]);
}
