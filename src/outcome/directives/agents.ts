// Which agent or chat another agent means. Its turn was told of those beside it by a number and a title, and since then
// panels may have closed or moved, and chats may have got other names.
import type { ChatHost } from '../../conversations/live/host.ts';
import { called, isCalled, type Kind, type Meant, meant } from './targets.ts';
import type { Agent, AgentWorld, Chat } from './world.ts';

/** What an agent is called whose chat has no title. */
export const EMPTY_AGENT = 'Agente vacío';

export const nameOf = ({ title }: Agent) => title || EMPTY_AGENT;

const idOf = ({ host }: Agent) => host?.keys().turn;

const AGENT: Kind<Agent> = { words: ['agent', 'agents'], nameOf, mark: 'number', hasMark: () => false };

const CHAT: Kind<Chat> = {
  words: ['chat', 'chats'],
  nameOf: ({ title }) => title,
  mark: 'id',
  markOf: ({ id, place }) => (place ? `${id} (${place()})` : id),
  hasMark: ({ id }, wished) => wished.trim().split(' ', 1)[0] === id,
};

/** The agent in this place. It goes before all titles: whoever shares a chat can call it "1". */
function agentAt(told: readonly Agent[], place: string): Agent | undefined {
  const key = place.trim().toLowerCase();
  if (['left', 'first'].includes(key)) return told[0];
  if (['right', 'last'].includes(key)) return told.at(-1);
  return /^\d+$/.test(key) ? told[Number(key) - 1] : undefined;
}

/** The agent to which `caller` writes. `opened`: those that the same reply has opened, which have no number. */
export function agentMeant(
  world: AgentWorld,
  caller: ChatHost,
  opened: readonly Agent[],
  wished: string,
): Meant<Agent> {
  const isOpened = ({ host }: Agent) => opened.some((one) => one.host?.panel === host?.panel);
  const told = world.agentsBeside(caller).filter((agent) => !isOpened(agent));
  const agents = [...told, ...opened];
  if (!world.hasPlace(caller)) {
    const agentOf = ({ id }: Chat) => agents.find((agent) => idOf(agent) === id);
    const found = meant(world.chats().filter(agentOf), wished, CHAT);
    return 'refusal' in found ? found : { one: agentOf(found.one) as Agent };
  }
  const placed = agentAt(told, wished);
  if (placed) return { one: placed };
  const found = meant(agents, wished, AGENT);
  if ('refusal' in found || !found.one.isShared) return found;
  // Whoever shares it may have called it so when the other one was closed.
  const isTwofold = world.chats().some(({ title, isShared }) => !isShared && isCalled(title, nameOf(found.one)));
  if (!isTwofold) return found;
  return { refusal: `${called(wished)} is shared with others, and a private chat has that name, too: use its number` };
}

/** The chat that `caller` reads, of all that there are. */
export function chatMeant(world: AgentWorld, caller: ChatHost, wished: string): Meant<Chat> {
  const told = world.hasPlace(caller) ? world.agentsBeside(caller) : [];
  const titles = new Map(told.map((agent) => [idOf(agent), agent.title]));
  const chats = world.chats().map((chat) => ({ ...chat, title: titles.get(chat.id) || chat.title }));
  const placed = agentAt(told, wished);
  if (!placed) return meant(chats, wished, CHAT);
  const one = chats.find(({ id }) => id === idOf(placed));
  return one ? { one } : meant([], wished, CHAT);
}
