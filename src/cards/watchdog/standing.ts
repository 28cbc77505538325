import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { troubleOf } from '../../conversations/record/derive.ts';
import { esperaPropia } from '../../conversations/unanswered.ts';
import { isIdle } from '../../turns/runner/chat-state.ts';

export type Standing = 'free' | 'working' | 'held';

/** Whether a chat may take a turn that the application starts. What the user has begun to write there comes first. */
export function standingOf(host: ChatHost, hasFolder: boolean): Standing {
  const { panel } = host;
  const goesOn = esperaPropia(panel) || panel._planTimer || panel._cliIntento?.enCurso;
  if (!isIdle(host) || goesOn) return 'working';
  const { text, attachments } = host.draft();
  return text.trim() || attachments.length > 0 || panel._hydrating || !hasFolder ? 'held' : 'free';
}

/** The chat's last turn worked one of these cards, and has failed. An error in any other turn says nothing of them. */
export const hasFailedOn = (cards: readonly KanbanCard[], { panel, history }: ChatHost): boolean =>
  cards.some(({ runReqId }) => runReqId && runReqId === panel.reqId) && Boolean(troubleOf(history()).liveError);
