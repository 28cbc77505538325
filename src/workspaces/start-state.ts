import type { Rebase } from '../base/rebase.ts';
import type { LayoutKeys } from './records.ts';

/** A cached layout that lost to the disk. The board keeps it 48 h among its photos, and undo never applies it. */
export interface LayoutPhoto {
  _zuvUi: true;
  docId: string | null;
  keys: { workspaces: string; activeWorkspace: string };
}

/** What the page's first statements found. Never stored; the `_kbUi` fields belong to the layout writer afterwards. */
export interface StartState {
  /** The data root without trailing slashes; empty when the main process named none. */
  _zuvRootCached: string;
  /** Set after a move of the root, and after the restore of a copy that was exported from another path. */
  _zuvRebase: Rebase | null;
  /** The user's own data root, or one that he has let in. */
  isRootKnown: boolean;
  /** The new root after a move, else empty. */
  _rootMovedTo: string;
  /** Names of the workspaces whose deletion had been cut short and went on at this start. */
  deletedAtStart: string[];
  /** The chosen layout, or else the cached one, must be written to disk at once. */
  _kbUiMigrar: boolean;
  /** The chosen layout: it counts before the cache. */
  _kbUiElegida: Partial<LayoutKeys> | null;
  _kbUiDocElegido: string | null;
  /** The chosen layout is exactly what the disk holds. */
  _kbUiElegidaEnDisco: boolean;
  /** The disk may be ahead of what this page knows, so a first conflict is merged, never overwritten. */
  _kbUiLecturaFallida: boolean;
  /** Keys that the cache lacked and took from the disk, here too in case it refused them. */
  _kbUiRelleno: Partial<LayoutKeys>;
  /** Taken and cleared by the layout writer's start. */
  _kbUiDescartada: LayoutPhoto | null;
  /** Ids of the workspaces deleted in this page's life. Workspace deletion adds to it. */
  _wsBorradosSesion: Set<string>;
  /** Ids of the workspaces that the cache held once the layout was chosen. */
  _wsDelArranque: Set<string>;
  /** When this page load began, in ms since the epoch. */
  loadedAt: number;
}

export function createStartState(): StartState {
  return {
    _zuvRootCached: '',
    _zuvRebase: null,
    isRootKnown: false,
    _rootMovedTo: '',
    deletedAtStart: [],
    _kbUiMigrar: false,
    _kbUiElegida: null,
    _kbUiDocElegido: null,
    _kbUiElegidaEnDisco: false,
    _kbUiLecturaFallida: false,
    _kbUiRelleno: {},
    _kbUiDescartada: null,
    _wsBorradosSesion: new Set(),
    _wsDelArranque: new Set(),
    loadedAt: 0,
  };
}
