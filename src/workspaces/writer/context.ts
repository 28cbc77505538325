import type { Clock } from '../../base/clock.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { Api } from '../../bridge/api.ts';
import type { LayoutDocument, LayoutKeys, Workspace } from '../records.ts';
import type { StartState } from '../start-state.ts';
import type { WriterState } from '../writer-state.ts';

/** All that the layout writer touches. */
export interface Writer {
  api: Partial<Pick<Api, 'uiSave' | 'uiSaveSync' | 'kbRecuerdoSave'>>;
  storage: KeyValueStorage;
  clock: Clock;
  state: WriterState;
  start: StartState;
  /** The list is empty until the page has loaded it. */
  live: { WORKSPACES: Workspace[]; activeWsId: string | null };
  showToast(text: string): void;
  /** The live list or the active id came from the disk. Whatever is on screen still belongs to `activeBefore`. */
  listReplaced(activeBefore: string | null): void;
}

export interface SendMode {
  sync: boolean;
  /** The start-up send, of the chosen or the cached layout. */
  desdeCache: boolean;
  /** The one immediate resend after a conflict. The mark travels with the send, whose answer may come much later. */
  _kbUiReintento: boolean;
}

export interface Send extends SendMode {
  keys: Partial<LayoutKeys>;
  /** The list did not come from the live one, which is not loaded. */
  cacheSourced: boolean;
  docId: string | null;
  /** The page cannot tell how fresh its layout is. */
  withoutMirror: boolean;
}

/** Every field of the store's answers, and the writer's own three. */
export interface SendAnswer {
  ok: boolean;
  /** The bridge cannot save a layout: there is nothing to wait for. */
  sinApi?: true;
  /** The disk holds what it should. */
  sinCambios?: true;
  /** A send is armed and not yet confirmed. */
  pendiente?: true;
  pending?: true;
  conflict?: true;
  externo?: true;
  rejected?: 'empty' | 'invalid';
  error?: string;
  why?: string;
  gen?: number;
  hash?: string;
  docId?: string;
  value?: LayoutDocument | null;
}

/** The document that a refusal brought. */
export interface Disk extends LayoutDocument {
  gen: number;
  hash?: string;
}
