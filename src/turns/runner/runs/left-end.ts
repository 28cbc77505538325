import { isAnswer } from '../../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { LeftTurn } from '../../records.ts';

/** The page may have gone between the save of a turn's end and the word to the engine that it is saved. */
export function isEndStored(history: readonly ChatMessage[], { reqId, startedAt }: LeftTurn): boolean {
  // The clock may have gone back since the turn began.
  const isLater = ({ ts = 0, _completionDelivery }: ChatMessage) =>
    ts > startedAt || _completionDelivery?.requestId === reqId;
  return history.some(
    (message) =>
      isAnswer(message) &&
      isLater(message) &&
      // Stored before the reply does anything, so its end is still to come.
      !message._directiveIntent,
  );
}
