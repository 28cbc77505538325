/** The panel sizes of one grid shape. The numbers are relative weights, not pixels. */
export interface GridSizes {
  /** The number of panels in each row. */
  counts: number[];
  rowFr: number[];
  colFrByRow: number[][];
}

export interface Workspace {
  // Owner: workspaces.
  id: string;
  name: string;
  /**
   * The path of its folder: absolute, inside the data root and never the root itself. The default workspace has none.
   */
  folder?: string;
  /** The folders that it had before, for as long as stored chats may still name them. */
  formerFolders?: string[];
  /** The conversation of each open panel in screen order; null for an empty panel. */
  panels: (string | null)[];
  /** A text that is always created empty; only the layout merge looks at it. */
  prompt?: string;
  /** Whether the manager's overview leaves it out. */
  dashHidden?: boolean;
  /** Whether each chat of `panels` is shown or loading; absent counts as true. It is never stored. */
  _hydrated?: boolean;

  // Owner: conversations (the panel grid).
  /** The sizes saved last, whatever their shape. */
  grid?: GridSizes;
  /** The sizes for each shape: by its row counts, joined with "x". */
  grids?: Record<string, GridSizes>;

  // Owner: sharing.
  /** Whether it comes first in the menu, until the user has ordered the list. */
  shared?: boolean;
  /** The share ids of its chats, by conversation id. */
  chatShares?: Record<string, string>;
  /** The first share of `chatShares`. */
  shareId?: string | null;
  /** The e-mail addresses of those who share it. */
  sharedWith?: string[];
}

/** When each workspace was deleted, in ms, by its id. One that any copy lists never comes back through a merge. */
export type WorkspaceTombstones = Record<string, number>;

/** The texts of a stored layout, as page storage holds them under the same keys. Owner: workspaces. */
export interface LayoutKeys {
  /** The JSON text of the `Workspace` list. */
  workspaces: string;
  /** The id of the active workspace; empty when there is none. */
  activeWorkspace?: string;
  /** The JSON text of the `WorkspaceTombstones`. */
  wsBorrados?: string;
}

export interface LayoutDocument {
  keys: LayoutKeys;
  /** Tells this folder's layout from another folder's. The first save makes it. Owner: board (the store). */
  docId?: string;
}
