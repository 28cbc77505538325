// Whether a chat would go on by itself after a restart, as any of its roads would find it.
import type { Api } from '../../../bridge/api.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage, ConversationIndexEntry, QueuedMessage } from '../../../conversations/records.ts';
import { asksOrAnswers, lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { esSoloSigue, isVisible } from '../../../outcome/tasks/kinds.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import { hasWorkLeft } from '../chat-state.ts';
import type { Parts } from '../parts.ts';
import { restartErrorAt } from '../resume/errors.ts';

/** How many of a chat's last messages are read first. They mostly tell, and a chat may have thousands. */
const RECENT = 50;

type History = readonly ChatMessage[];

export function createUnfinished(api: Pick<Api, 'convGet' | 'convNewest'>, { tasks }: Pick<Parts, 'tasks'>) {
  const isOpen = (history: History) =>
    lastIsUnanswered(history) || restartErrorAt(history) >= 0 || tasks.sigueTieneMas(history);

  /** Whether the newest messages tell it all. A bare "continue" is about tasks that may lie far back. */
  function isEnough(recent: History): boolean {
    const last = recent.findLast(isVisible);
    return recent.length < RECENT || (last !== undefined && !esSoloSigue(last) && recent.some(asksOrAnswers));
  }

  return {
    isUnfinished: (host: ChatHost) => hasWorkLeft(host, { tasks }) || restartErrorAt(host.history()) >= 0,

    /** The same for a chat that no panel has. Rejects when it cannot be read. */
    async isLeftUnfinished(chat: ConversationIndexEntry, queue: readonly QueuedMessage[]): Promise<boolean> {
      if (queue.length > 0) return true;
      if (chat.userStopped) return false;
      if (chat.pendingContinue || PLAN_LARGO.enMarcha(chat.planLargo)) return true;
      const recent = await api.convNewest(chat.id, RECENT);
      return isOpen(isEnough(recent) ? recent : await api.convGet(chat.id));
    },
  };
}
