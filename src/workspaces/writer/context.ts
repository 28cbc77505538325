import type { Clock } from '../../base/clock.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { Api } from '../../bridge/api.ts';
import type { LayoutDocument, LayoutKeys, Workspace } from '../records.ts';
import type { StartState } from '../start-state.ts';
import type { WriterState } from '../writer-state.ts';

/** All that the layout writer touches. */
export interface Writer {
  api: Partial<Pick<Api, 'uiLoadSync' | 'uiSave' | 'uiSaveSync' | 'kbRecuerdoSave'>>;
  storage: KeyValueStorage;
  clock: Clock;
  state: WriterState;
  start: StartState;
  /** The live list, which is empty until the page has loaded it. */
  live: { WORKSPACES: Workspace[]; activeWsId: string | null };
  showToast(text: string): void;
  /** Shows news that stay until the user was there to read them. */
  showNews(text: string): void;
  /** Called when the list or the active id came from the disk. What is on screen still belongs to `activeBefore`. */
  listReplaced(activeBefore: string | null): void;
}

export interface SendMode {
  sync: boolean;
  /** Whether this is the send of the start, of the chosen or the cached layout. */
  desdeCache: boolean;
  /** Whether this is the one immediate resend after a conflict, also when its answer comes much later. */
  _kbUiReintento: boolean;
}

export interface Send extends SendMode {
  keys: Partial<LayoutKeys>;
  /** Whether the list came from elsewhere than the live one, which is not loaded. */
  cacheSourced: boolean;
  docId: string | null;
  /** Whether the page cannot tell how fresh its layout is. */
  withoutMirror: boolean;
}

/** Every field of the store's answers, and the writer's own three. */
export interface SendAnswer {
  ok: boolean;
  /** Set when the bridge cannot save a layout: there is nothing to wait for. */
  sinApi?: true;
  /** Set when the disk holds what it should. */
  sinCambios?: true;
  /** Set while a send is armed and not yet confirmed. */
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
