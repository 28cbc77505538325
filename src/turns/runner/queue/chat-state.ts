import type { ChatHost } from '../../../conversations/live/host.ts';
import { tareaCortada } from '../../../conversations/unanswered.ts';
import type { Parts } from '../parts.ts';

export const isIdle = ({ panel }: ChatHost) => !panel.busy && !panel._finalizing && !panel._queueCommitting;

/** A task was left unanswered, and resumes before anything else. */
export const isCut = (host: ChatHost, { tasks }: Parts) => tareaCortada(host, host.history(), tasks.taskWaitOnly);
