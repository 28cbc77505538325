/** The panel sizes of one grid shape. The numbers are relative weights, not pixels. */
export interface GridSizes {
  /** Panels per row. */
  counts: number[];
  rowFr: number[];
  colFrByRow: number[][];
}

export interface Workspace {
  // Owner: workspaces.
  id: string;
  name: string;
  /** Absolute, inside the data root and never the root itself. The default workspace has none. */
  folder?: string;
  /** The folders that it had before, for as long as stored chats may still name them. */
  formerFolders?: string[];
  /** The conversation of each open panel in screen order; null for an empty panel. */
  panels: (string | null)[];
  /** Always created empty; only the layout merge looks at it. */
  prompt?: string;
  /** Left out of the manager's overview. */
  dashHidden?: boolean;
  /** Memory only, never stored. False while a chat of `panels` is neither shown nor loading; absent counts as true. */
  _hydrated?: boolean;

  // Owner: conversations (the panel grid).
  /** The sizes saved last, whatever their shape. */
  grid?: GridSizes;
  /** By shape: the row counts joined with "x". */
  grids?: Record<string, GridSizes>;

  // Owner: sharing.
  /** Listed first in the menu unless the user ordered the list. */
  shared?: boolean;
  /** Conversation id to share id. */
  chatShares?: Record<string, string>;
  /** The first share of `chatShares`. */
  shareId?: string | null;
  /** E-mail addresses. */
  sharedWith?: string[];
}

/** Workspace id to the ms of its deletion. A workspace listed in any copy never comes back through a merge. */
export type WorkspaceTombstones = Record<string, number>;

/** Owner: workspaces. The texts are the ones that page storage holds under the same keys. */
export interface LayoutKeys {
  /** JSON of the `Workspace` list. */
  workspaces: string;
  /** Empty when there is none. */
  activeWorkspace?: string;
  /** JSON of the `WorkspaceTombstones`. */
  wsBorrados?: string;
}

export interface LayoutDocument {
  keys: LayoutKeys;
  /** Owner: board (the store). Made by the first save; tells this folder's layout from another folder's. */
  docId?: string;
}
