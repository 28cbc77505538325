import type { Conversation } from '../records.ts';

export interface StoreState {
  /** All chats. Neither the list nor a chat in it changes in place, except by a `ChatEdit`: a change makes new ones. */
  convFull: Conversation[];
  /** Elements of a hand-edited file that are no chats. They are written back, and otherwise left alone. */
  strays: unknown[];
  /** The file is there, or its drive is away, and it cannot be read. New work goes into the profile meanwhile. */
  isUnread: boolean;
  /** The list may lack chats that the file held. */
  isPartial: boolean;
  /** A load has produced a list. */
  _convCargado: boolean;
  /** A page has been given the index. */
  indexSent: boolean;
  /** The chats that a page has named, or was given at first: only such a one can be missing in its index on purpose. */
  listed: Set<string>;
  /** What the page had of a chat when another writer changed it, until a save shows that it has all of it. */
  outdated: Map<string, Conversation>;
  /** Chats that another writer deleted, and which this page may still show. */
  deletedElsewhere: Set<string>;
  /** Memory holds something that neither the file nor the running write has. */
  unwritten: boolean;
  /** The list has followed a moved root, and the file has not yet. */
  rebaseUnwritten: boolean;
}

export function emptyState(): StoreState {
  return {
    convFull: [],
    strays: [],
    isUnread: false,
    isPartial: false,
    _convCargado: false,
    indexSent: false,
    listed: new Set(),
    outdated: new Map(),
    deletedElsewhere: new Set(),
    unwritten: false,
    rebaseUnwritten: false,
  };
}
