// Earlier versions reviewed replies by notes that stand in stored chats. An agent that read them would act on them.
import { textOf } from '../../base/json.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const RETIRED_NOTE = '[Retired internal note — no action needed.]';
const RETIRED_STATUS = '(retired status note)';

/**
 * Retires the notes of reviews in place: none goes and none moves, because an agent's session counts the messages that
 * it has read.
 */
export function retiraNotasDeRevision(history: ChatMessage[]): ChatMessage[] {
  for (const message of history) {
    if (message.role === 'assistant') {
      if (message._reviewStatus || message._lineaRevisar) message.content = RETIRED_STATUS;
    } else if (message._verifier && textOf(message.content).startsWith('[HOST REVIEW')) {
      message.content = RETIRED_NOTE;
      delete message._redrive;
    }
  }
  return history;
}
