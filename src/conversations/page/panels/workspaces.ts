// The workspaces on the page, which `workspaces` fills and changes.
import type { Workspace } from '../../../workspaces/records.ts';
import { createStartState } from '../../../workspaces/start-state.ts';
import type { ChatPanel } from './panel.ts';

/** A workspace that was left: its panels stay alive, so its agents go on working and the way back is instant. */
export interface CachedWorkspace {
  panels: ChatPanel[];
  rowCounts: number[];
  rowFr: number[];
  colFrByRow: number[][];
  /** The chats of those panels when the workspace's record last followed them. */
  chats?: (string | null)[];
}

export interface WorkspaceState {
  /** All workspaces, in the order that the user sees and the number shortcuts count. Empty until the list is loaded. */
  WORKSPACES: Workspace[];
  activeWsId: string | null;
  wsCache: Map<string, CachedWorkspace>;
  /** True while panels are torn down and built: nothing saves the layout. */
  wsRebuilding: boolean;
  /** Whether the workspace in view has lost its folder and is locked until the user locates it. */
  activeFolderMissing: boolean;
  /** The text in the search box of the workspace menu. */
  _wsFiltro: string;
}

export const workspaceState: WorkspaceState = {
  WORKSPACES: [],
  activeWsId: null,
  wsCache: new Map(),
  wsRebuilding: false,
  activeFolderMissing: false,
  _wsFiltro: '',
};

export const startState = createStartState();

export function activeWs(): Workspace | null {
  return workspaceState.WORKSPACES.find(({ id }) => id === workspaceState.activeWsId) ?? null;
}
