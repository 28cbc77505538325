import type { ConversationIndexEntry } from '../records.ts';
import type { ChatPanel } from './panel.ts';

export interface ChatState {
  /** Every chat, without its messages, in the stored order. Filled by the boot. */
  conversations: ConversationIndexEntry[];
  /** False until the index has arrived. Until then it must not be saved: the store would drop what it lacks. */
  _convsLoaded: boolean;
  /** The index may lack chats, so nothing is pruned against it. */
  _convStorePartial: boolean;
  /** The panels of the workspace in view, in screen order. */
  readonly panels: ChatPanel[];
  /** The panel that last had the focus. */
  activePanel: ChatPanel | null;
}

export const chatState: ChatState = {
  conversations: [],
  _convsLoaded: false,
  _convStorePartial: false,
  panels: [],
  activePanel: null,
};
