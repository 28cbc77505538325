// Whether a new message starts a turn or waits behind what the chat still has to do.
import type { ChatMessage } from '../../../conversations/records.ts';

export interface Arrival {
  isAtWork: boolean;
  hasQueue: boolean;
  /** The user's message that was left unanswered and has to resume first. */
  cut: ChatMessage | undefined;
  /** The user had stopped the chat when the message came. */
  wasStopped: boolean;
  /** It brings a card of the cut task once more. */
  isSameTask: boolean;
  /** It answers what the agent has asked. */
  isAnswer: boolean;
}

export function hasToWait(arrival: Arrival): boolean {
  const { isAtWork, hasQueue, cut, wasStopped, isSameTask, isAnswer } = arrival;
  if (isAtWork) return true;
  if (isSameTask || isAnswer) return false;
  // What the user stopped stays where it is, but a message that never got its turn was not stopped.
  return hasQueue || Boolean(cut && (cut._sinLanzar || !(wasStopped || cut._taskStopped)));
}
