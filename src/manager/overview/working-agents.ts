import type { ConversationIndexEntry } from '../../conversations/records.ts';
import { quoted, word } from '../../turns/context/names.ts';

const NOBODY = '\n[LIVE AGENT STATE: right now NO agents are actively working — all are idle/available.]';

/** What the manager is told of the agents at work. A chat that is new may not be in the index yet. */
export function workingAgentsLine(
  working: { chat: Pick<ConversationIndexEntry, 'title'> | undefined; workspace: string }[],
): string {
  if (working.length === 0) return NOBODY;
  const agents = working.map(({ chat, workspace }) => {
    return `${quoted(chat ? chat.title || 'Chat' : 'Agente')} (espacio ${word(workspace)})`;
  });
  return `\n[LIVE AGENT STATE — you are the manager, answer from THIS when asked who is working / what is running. Agents ACTIVELY WORKING right now (genuinely busy, not just open): ${agents.join('; ')}. Everything else is idle.]`;
}
