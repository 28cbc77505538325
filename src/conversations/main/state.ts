import type { Conversation } from '../records.ts';

export interface StoreState {
  /** Neither the list nor a chat in it changes in place, except by a `ChatEdit`: a change makes new ones. */
  convFull: Conversation[];
  /** Elements of a hand-edited file that are no chats. They are written back, and otherwise left alone. */
  strays: unknown[];
  convStoreReadOnly: boolean;
  /** A load has produced a list. */
  _convCargado: boolean;
  /** The list was loaded without a page, and the next page takes it over as it is. */
  _convPorMain: boolean;
  /** A page has been given the index. */
  indexSent: boolean;
  /** Memory holds something that neither the file nor the running write has. */
  unwritten: boolean;
  /** The list has followed a moved root, and the file has not yet. */
  rebaseUnwritten: boolean;
}

export function emptyState(): StoreState {
  return {
    convFull: [],
    strays: [],
    convStoreReadOnly: false,
    _convCargado: false,
    _convPorMain: false,
    indexSent: false,
    unwritten: false,
    rebaseUnwritten: false,
  };
}
