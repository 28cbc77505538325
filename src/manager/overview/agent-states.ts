// What the manager is told of the agents, in the overview's words.
import { asksForReview } from '../../outcome/line-text.ts';
import { listed, quoted, word } from '../../turns/context/names.ts';
import type { AgentRow, Task } from './agent.ts';

const NOBODY = '\n[LIVE AGENT STATE: right now NO agents are actively working — all are idle/available.]';

const OPEN: readonly Task['look'][] = ['err', 'wait', 'owed'];

/** Whether an agent waits, has failed or owes something, or has left a task that only its user can close. */
const isOpen = ({ task: { look, text }, line }: AgentRow) =>
  OPEN.includes(look) || (look === 'line' && !line.isGreen && asksForReview(text));

interface Group {
  /** The name of a workspace. */
  space?: string;
  rows: readonly AgentRow[];
}

/** Tells which agents work, and what holds up the others. */
export function agentStates(groups: readonly Group[]): string {
  const agents = groups.flatMap(({ space, rows }) =>
    rows.map((row) => ({ ...row, name: quoted(row.name) + (space ? ` (espacio ${word(space)})` : '') })),
  );
  const working = agents.filter(({ dot }) => dot === 'busy').map(({ name }) => name);
  const open = agents
    .filter(isOpen)
    .map(({ name, task: { sign = '', text } }) => `${name}: ${quoted(`${sign} ${text}`.trim())}`);
  if (working.length + open.length === 0) return NOBODY;
  const others = open.length > 0 ? ` Waiting, failed or with work left, as the user sees it: ${open.join('; ')}.` : '';
  return `\n[LIVE AGENT STATE — you are the manager, answer from THIS when asked who is working / what is running. Agents ACTIVELY WORKING right now (genuinely busy, not just open): ${listed(working, '; ')}.${others} Everything else is idle.]`;
}
