import type { ConversationIndexEntry } from '../records.ts';
import { createUndoStack } from '../undo-stack.ts';
import type { ChatPanel } from './panel.ts';

export interface ChatState {
  /** Every chat, without its messages, in the stored order. Filled by the boot. */
  conversations: ConversationIndexEntry[];
  /** False until the index has arrived. Until then it must not be saved: the store would drop what it lacks. */
  _convsLoaded: boolean;
  /** The index may lack chats, so nothing is pruned against it. */
  _convStorePartial: boolean;
  /** Deleted since the page loaded: never saved again, never reopened. */
  readonly deletedConvs: Set<string>;
  /** turns: the chats whose reply is being applied. A reopen reads the stored history only after that. */
  readonly _convFinalizing: Map<string, Promise<unknown>>;

  /** The panels of the workspace in view, in screen order. */
  readonly panels: ChatPanel[];
  /** The panel that last had the focus. */
  activePanel: ChatPanel | null;
  readonly selectedPanels: Set<ChatPanel>;
  /** The chat that is being dragged out of the history list. */
  dragConvId: string | null;
  /** Also workspaces: another workspace is being built out of sight, so nothing in view may move or take the focus. */
  _bgSwitching: boolean;
}

export const chatState: ChatState = {
  conversations: [],
  _convsLoaded: false,
  _convStorePartial: false,
  deletedConvs: new Set(),
  _convFinalizing: new Map(),
  panels: [],
  activePanel: null,
  selectedPanels: new Set(),
  dragConvId: null,
  _bgSwitching: false,
};

/** The grid in view. The weights belong to its places, not to the panels. workspaces keeps one for each workspace. */
export const gridState = {
  /** Panels in each row, from the top. */
  rowCounts: [1],
  rowFr: [1],
  colFrByRow: [[1]],
};

export const { newestUndo, pushUndo, runUndo } = createUndoStack();
