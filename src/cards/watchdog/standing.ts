// What the watchdog reads from a card's chat: whether it may take a turn, and how its last one ended.
import { textOf } from '../../base/json.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { isAnswer } from '../../conversations/message-kinds.ts';
import { troubleOf } from '../../conversations/record/derive.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { esperaPropia } from '../../conversations/unanswered.ts';
import { isIdle } from '../../turns/runner/chat-state.ts';

/** Finds a word that calls the work done, by its beginning. */
const DONE = /(?<![A-Za-z0-9_])(?:hech[oa]|terminad|complet|finaliz|list[oa]|done|finished)/i;

/** Whether the agent's last word says that it has finished. An error note never does. */
export function _dijoHecho(history: readonly ChatMessage[]): boolean {
  const content = textOf(history.findLast(isAnswer)?.content);
  return !content.trimStart().startsWith('⚠') && DONE.test(content);
}

export type Standing = 'free' | 'working' | 'held';

/** Whether a chat may take a turn that the application starts. What the user has begun to write there comes first. */
export function standingOf(host: ChatHost, hasFolder: boolean): Standing {
  const { panel } = host;
  const goesOn = esperaPropia(panel) || panel._planTimer || panel._cliIntento?.enCurso;
  if (!isIdle(host) || goesOn) return 'working';
  const { text, attachments } = host.draft();
  return text.trim() || attachments.length > 0 || panel._hydrating || !hasFolder ? 'held' : 'free';
}

/**
 * Whether the chat's last turn worked one of these cards, and has failed. An error in any other turn says nothing of
 * them.
 */
export const hasFailedOn = (cards: readonly KanbanCard[], { panel, history }: ChatHost): boolean =>
  cards.some(({ runReqId }) => runReqId && runReqId === panel.reqId) && Boolean(troubleOf(history()).liveError);
