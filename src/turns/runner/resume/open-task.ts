import type { ChatHost } from '../../../conversations/live/host.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';

/**
 * Whether a wait that has ended still has something to wake: a task without an answer, or a cut reply that is to go on.
 * Every timer and every watch asks it when it fires, for the task may have ended on another road.
 */
export const hasOpenTask = (host: ChatHost) => lastIsUnanswered(host.history()) || host.pendingContinuation() !== null;
