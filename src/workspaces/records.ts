/** Panel sizes of one grid shape. */
export interface GridSizes {
  rowCounts: number[];
  rowFr: number[];
  colFrByRow: number[][];
}

export interface Workspace {
  id: string;
  name: string;
  folder?: string;
  panels: (string | null)[];
}

export interface LayoutDocument {
  keys: { workspaces: string; activeWorkspace?: string; wsBorrados?: string };
  docId?: string;
}
