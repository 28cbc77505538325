// Which workspaces the overview shows, and in which order.
import { numberOf } from '../../base/json.ts';
import { DONE_LINE_TTL } from '../../outcome/review-store.ts';
import type { Workspace } from '../../workspaces/records.ts';
import { type Agent, type AgentRow, hasNews, isOrange, isPending, rowOf } from './agent.ts';

export interface Space extends Pick<Workspace, 'id' | 'name' | 'folder' | 'dashHidden'> {
  isActive: boolean;
  agents: Agent[];
}

export interface SpaceCard extends Pick<Workspace, 'id' | 'name' | 'folder'> {
  rows: AgentRow[];
}

export interface Overview {
  cards: SpaceCard[];
  /** The workspaces left out because nothing has happened there for a day. */
  resting: number;
}

/** Whether a workspace rests. `isQueued`: a message waits for this chat. Asked last, for it reads what is stored. */
function espacioEnReposo(
  { isActive, agents }: Pick<Space, 'isActive' | 'agents'>,
  now: number,
  isQueued: (convId: string) => boolean,
): boolean {
  const chats = agents.flatMap(({ convId }) => convId ?? []);
  // An empty workspace has not begun, and what the user has in front is never taken away.
  if (isActive || chats.length === 0 || agents.some(isPending)) return false;
  const lastActivity = Math.max(...agents.map(({ chat }) => numberOf(chat?.updatedAt)));
  return lastActivity > 0 && now - lastActivity > DONE_LINE_TTL && !chats.some(isQueued);
}

const rankOf = ({ agents }: Space) => [
  agents.filter(({ isWorking }) => isWorking).length,
  Number(agents.some(isOrange)),
  Number(agents.some(hasNews)),
];

/** Sorts the workspaces. `spaces` come in the user's own order, which decides among equals. */
export function overviewOf(spaces: Space[], now: number, isQueued: (convId: string) => boolean): Overview {
  const ranked = spaces.map((space) => ({ space, rank: rankOf(space) }));
  ranked.sort((one, other) => other.rank.map((value, at) => value - (one.rank[at] ?? 0)).find(Boolean) ?? 0);

  const overview: Overview = { cards: [], resting: 0 };
  for (const { space, rank } of ranked) {
    const { id, name, folder, dashHidden, agents } = space;
    if (dashHidden && rank[0] === 0) continue;
    if (espacioEnReposo(space, now, isQueued)) overview.resting++;
    else overview.cards.push({ id, name, folder, rows: agents.map((agent) => rowOf(agent, now)) });
  }
  return overview;
}

export function restingNote(count: number): string {
  if (count === 0) return '';
  return count === 1
    ? '1 espacio de trabajo en reposo — sigue en el desplegable'
    : `${count} espacios de trabajo en reposo — siguen en el desplegable`;
}

/** How many workspaces and agents there are. Workspaces that are not shown count, too. */
export function countLine(spaces: number, { cards }: Overview): string {
  const agents = cards.reduce((sum, { rows }) => sum + rows.length, 0);
  return `${spaces} workspaces · ${agents} agents`;
}

/** The cards that `shown` names stay in that order; the others come after them. */
export function inPlace<Card extends { id: string }>(cards: Card[], shown: string[]): Card[] {
  const placeOf = ({ id }: Card) => (shown.includes(id) ? shown.indexOf(id) : shown.length);
  return cards.toSorted((one, other) => placeOf(one) - placeOf(other));
}
