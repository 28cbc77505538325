// What a chat is doing. Every part asks it here, and anew after each wait.
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { lastIsUnanswered, tareaCortada } from '../../conversations/unanswered.ts';
import { PLAN_LARGO } from '../../plans/index.ts';
import type { Parts } from './parts.ts';

/** No turn runs, no reply is being applied, and no queued message is on its way into the history. */
export const isIdle = ({ panel }: ChatHost) => !panel.busy && !panel._finalizing && !panel._queueCommitting;

/** A task was left unanswered, and resumes before anything else. */
export const isCut = (host: ChatHost, { tasks }: Pick<Parts, 'tasks'>) =>
  tareaCortada(host, host.history(), tasks.taskWaitOnly);

/**
 * Whether a wait that has ended still has something to wake: a task without an answer, or a cut reply that is to go on.
 * The task may have ended on another road.
 */
export const hasOpenTask = (host: ChatHost) => lastIsUnanswered(host.history()) || host.pendingContinuation() !== null;

/** Whether a chat would go on by itself: something waits there, was left unanswered, or was to follow. */
export const hasWorkLeft = (host: ChatHost, { tasks }: Pick<Parts, 'tasks'>) =>
  host.panel.queue.length > 0 ||
  host.pendingContinuation() !== null ||
  PLAN_LARGO.enMarcha(host.plan()) ||
  lastIsUnanswered(host.history()) ||
  tasks.sigueTieneMas(host.history());

/**
 * Whether a chat is so long that the page should not save it more than once in one go. Every save compares the whole
 * chat with what the store has, and the user would notice the pause.
 */
export const isVeryLong = (history: readonly ChatMessage[]) => history.length > 5000;
