import type { ActivityState, LiveChat } from '../../../conversations/live/chat.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { SupervisionState } from '../../../conversations/live/turn.ts';

export type WatchedPanel = ActivityState &
  SupervisionState &
  Pick<LiveChat, 'reqId' | '_asksUser' | '_sentAt' | '_turnStartedAt' | '_tokenResetAt'>;

/** An agent and its task, as the watches see them: a chat's, or one of a loop's pass. */
export interface Watched extends Pick<ChatHost, 'history' | 'stuckBudget' | 'setStuckBudget' | 'save'> {
  panel: WatchedPanel;
}
