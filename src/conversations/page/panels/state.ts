import type { ConversationIndexEntry } from '../../records.ts';
import { createUndoStack } from '../../undo-stack.ts';
import type { ChatPanel } from './panel.ts';

export interface ChatState {
  /**
   * All chats without their messages, in the stored order. Filled by the boot. Only add to it, or set a new list:
   * `convOf` would miss an entry that takes another's place.
   */
  conversations: ConversationIndexEntry[];
  /** Whether the index has arrived. Until then it must not be saved: the store would drop what it lacks. */
  _convsLoaded: boolean;
  /** Whether the index may lack chats, so that nothing is pruned against it. */
  _convStorePartial: boolean;
  /** The chats deleted since the page loaded: never saved again, never reopened. */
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
  /**
   * Set while a workspace is built out of sight: nothing in view moves or takes the focus. workspaces and turns set it.
   */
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
  /** The number of panels in each row, from the top. */
  rowCounts: [1],
  rowFr: [1],
  colFrByRow: [[1]],
};

export const { newestUndo, pushUndo, runUndo } = createUndoStack();
