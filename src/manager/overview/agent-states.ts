// What the manager is told of the agents, in the overview's words.
import { listed, quoted, word } from '../../turns/context/names.ts';
import type { AgentRow, Task } from './agent.ts';

const NOBODY = '\n[LIVE AGENT STATE: right now NO agents are actively working — all are idle/available.]';

/** How an agent looks that waits, has failed or owes something. */
const OPEN: readonly Task['look'][] = ['err', 'wait', 'owed'];

interface Group {
  /** The name of a workspace. */
  space?: string;
  rows: readonly AgentRow[];
}

/** Tells which agents work, and what holds up the others. */
export function agentStates(groups: readonly Group[]): string {
  const agents = groups.flatMap(({ space, rows }) =>
    rows.map(({ name, task }) => ({ name: quoted(name) + (space ? ` (espacio ${word(space)})` : ''), task })),
  );
  const working = agents.filter(({ task }) => task.look === 'busy').map(({ name }) => name);
  const open = agents
    .filter(({ task }) => OPEN.includes(task.look))
    .map(({ name, task: { sign = '', text } }) => `${name}: ${quoted(`${sign} ${text}`.trim())}`);
  if (working.length + open.length === 0) return NOBODY;
  const others = open.length > 0 ? ` Waiting, failed or with work left, as the user sees it: ${open.join('; ')}.` : '';
  return `\n[LIVE AGENT STATE — you are the manager, answer from THIS when asked who is working / what is running. Agents ACTIVELY WORKING right now (genuinely busy, not just open): ${listed(working, '; ')}.${others} Everything else is idle.]`;
}
