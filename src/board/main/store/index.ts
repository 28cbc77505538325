// The store of one `.zuv` folder: the board, the workspace layout and the undo photos, each as a two-copy document.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { Answer } from '../../../base/answer.ts';
import type { Services } from '../../../base/main/services.ts';
import { crearDocumento, type TwoCopyDocument } from '../../../base/main/two-copy.ts';
import { createRebase } from '../../../base/rebase.ts';
import type { LayoutLoadAnswer, LayoutSaveAnswer, LayoutSaveRequest, SaveBase } from '../../../workspaces/stored.ts';
import { unlistFolder } from '../../../workspaces/unlist.ts';
import type { BoardConflict, BoardLoadAnswer, BoardSaveAnswer, BoardSaveRequest, KeptPhotos } from '../../channels.ts';
import { validaTablero } from '../../document.ts';
import { idsEspacios, validaUi } from '../../layout.ts';
import { KB_MAX, UI_MAX } from '../../limits.ts';
import { idsBase } from '../../merge.ts';
import type { StoredBoardDocument } from '../../records.ts';
import { createBoardSide } from './board.ts';
import { type Kept, ultimo } from './kept.ts';
import { createLayoutSide } from './layout.ts';
import { rebasedBoard, rebasedLayout, rewrite } from './moved-root.ts';
import { createPhotoPurge } from './photo-purge.ts';
import { guardaRecuerdo, isAlbum, leeRecuerdo } from './photos.ts';

export interface KanbanStoreOptions extends Pick<Services, 'fs' | 'platform'> {
  /** The data root's `.zuv` folder. */
  dir: string;
  now(): number;
  /** The write cap of the board and of the undo photos. */
  kbMax?: number;
  /** Where the page's last save of the board stays for the next start, out of every sync client's reach. */
  lastSave?: string;
  /** Where an earlier version may have left it, or that of another board. */
  formerLastSave?: string;
  /** Receives every board that a load takes. What it throws is ignored. */
  alCargar?(value: StoredBoardDocument | null): void;
}

/** Every call is synchronous. The values in the answers are the store's own: read them, never change them. */
export interface KanbanStore {
  load(): BoardLoadAnswer;
  /** The board last read or written, without reading it again; undefined when there is none or the files changed. */
  ultimo(): { gen: number; value: StoredBoardDocument | null; hash: string } | undefined;
  save(request?: Partial<BoardSaveRequest>): BoardSaveAnswer;
  /** Reads the board again if the files have changed. The page is not told of it, as it is by `load`. */
  isReadable(): boolean;
  /** The board, unless it is the one that the page has; null also when it cannot be read. */
  news(base: SaveBase): BoardConflict | null;
  /** True once for each board that the page has not been told of. */
  hasNews(): boolean;
  loadUi(): LayoutLoadAnswer;
  saveUi(request?: LayoutSaveRequest): LayoutSaveAnswer;
  guardaRecuerdo(photo?: { json: string; at?: number }): Answer;
  leeRecuerdo(): KeptPhotos | null;
  /**
   * Cleans the undo photos. True when they are known to be free of these cards, of the board's purged ones and of
   * expired photos.
   */
  purgaRecuerdo(ids?: readonly string[]): boolean;
  /**
   * Rewrites the paths after a move. Copied documents get an identity of their own, so that no page takes them for
   * those that they were copied from.
   */
  rebasa(from: string, to: string, copied?: boolean): { ok: boolean };
  /** Takes the workspaces on a deleted folder out of the layout. Answers their names; nothing when that failed. */
  unlist(folder: string): string[] | undefined;
  /** Flushes the folder again, after a save that answered `dirsync` false. */
  resincroniza(): boolean;
  files: Record<'tablero' | 'tableroBak' | 'ui' | 'uiBak' | 'recuerdo', string>;
}

export function crearAlmacenKanban(options: KanbanStoreOptions): KanbanStore {
  const { fs, dir, now, kbMax = KB_MAX, alCargar } = options;
  const tablero = crearDocumento(options, join(dir, 'kanban.json'), kbMax, validaTablero, now);
  const ui = crearDocumento(options, join(dir, 'ui-keys.json'), UI_MAX, validaUi, now);
  const recuerdo = crearDocumento(options, join(dir, 'kanban-recuerdo.json'), kbMax, isAlbum, now);
  const photos = { fs, document: recuerdo, kbMax, now };

  function savePhoto(photo?: { json: string; at?: number }): Answer {
    purge.forgetVerdict();
    return guardaRecuerdo(photos, photo);
  }

  function keep<T>(document: TwoCopyDocument<T>, idsOf: Kept<T>['idsOf']): Kept<T> {
    return { document, idsOf, now, photograph: (json) => savePhoto({ json }).ok, fotografiadas: new Set() };
  }

  const board = keep(tablero, idsBase);
  const layout = keep(ui, idsEspacios);
  const { load, ...boardSide } = createBoardSide(
    board,
    { fs, path: options.lastSave, former: options.formerLastSave, kbMax },
    alCargar,
  );
  const { loadUi, saveUi } = createLayoutSide(layout);
  const purge = createPhotoPurge(photos, {
    ultimo: () => ultimo(board),
    readFresh() {
      const read = tablero.estado();
      return read.ok ? read.value : null;
    },
  });

  function rebasa(from: string, to: string, copied = false): { ok: boolean } {
    const rebase = createRebase(from, to);
    if (!rebase) return { ok: true };
    const withIdentity = <T>(value: T): T => (copied ? { ...value, docId: randomUUID() } : value);
    const boardDone = rewrite(board, load, (value) => withIdentity(rebasedBoard(value, rebase)));
    const layoutDone = rewrite(layout, loadUi, (value) => withIdentity(rebasedLayout(value, rebase)));
    return { ok: boardDone && layoutDone };
  }

  function unlist(folder: string): string[] | undefined {
    let names: string[] = [];
    const done = rewrite(layout, loadUi, (value) => {
      const left = unlistFolder(value.keys, folder, now());
      names = left.names;
      return left.keys === value.keys ? value : { ...value, keys: left.keys };
    });
    return done ? names : undefined;
  }

  return {
    load,
    ...boardSide,
    ultimo: () => ultimo(board),
    loadUi,
    saveUi,
    guardaRecuerdo: savePhoto,
    leeRecuerdo: () => leeRecuerdo(photos),
    purgaRecuerdo: purge.purgaRecuerdo,
    rebasa,
    unlist,
    resincroniza: () => tablero.sincronizaDir() && ui.sincronizaDir(),
    files: { tablero: tablero.file, tableroBak: tablero.bak, ui: ui.file, uiBak: ui.bak, recuerdo: recuerdo.file },
  };
}
