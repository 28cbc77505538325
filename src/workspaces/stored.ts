// How the page reads and writes the two documents of the data root: the layout and the board.

import type { LayoutDocument, LayoutKeys } from './records.ts';

/** Everything that tells one refusal from another, so that a caller can ask any refusal for any of them. */
interface Marks {
  pending?: undefined;
  readOnly?: undefined;
  conflict?: undefined;
  rejected?: undefined;
  error?: undefined;
  value?: undefined;
  gen?: undefined;
}

type Refused<Fields> = { ok: false } & Fields & Omit<Marks, keyof Fields>;

/** The answer while no data root is set yet, or it has gone away: nothing was read or written. */
export type NoRootYet = Refused<{ pending: true }>;

export interface Loaded<Document> {
  ok: true;
  /** The generation; 0 when neither copy exists. */
  gen: number;
  /** What is stored; null when neither copy exists. */
  value: Document | null;
  /** The SHA-256 of the stored bytes; absent when neither copy exists. */
  hash?: string;
}

/**
 * The answer when a document cannot be read, which does not mean that it is missing. With `incierto`, `value` is a copy
 * that may be shown but not built on.
 */
export type Unreadable<Document> = Refused<{
  readOnly: true;
  why: string;
  incierto?: true;
  value?: Document | null;
  gen?: number;
}>;

/** What a save was built on: it lands only while the disk still holds that. */
export interface SaveBase {
  baseGen?: number;
  baseHash?: string;
  /** The highest generation the page has seen; the new one will be above it. */
  minGen?: number;
}

export interface Written {
  ok: true;
  gen: number;
  docId: string;
  hash: string;
  /** Set when the document was published, but its folder could not be flushed. */
  dirsync?: false;
  /** Set when only the `.bak` copy was published. */
  partial?: true;
}

/** The answer when the disk holds another version. With `externo` somebody else wrote it: adopt it, never overwrite. */
export type Conflict<Document> = Refused<{
  conflict: true;
  externo?: true;
  gen: number;
  value: Document | null;
  hash?: string;
}>;

export type ReadOnly = Refused<{ readOnly: true; why: string }>;

/** The answer to a save that would have emptied the document: `value` is the good one to take back. */
export type RefusedEmptying<Document> = Refused<{ rejected: 'empty'; gen: number; value: Document }>;

/** The answer when nothing could be written. `error` is "invalid", "too-big", or the code or message of the failure. */
export type WriteFailed = Refused<{ error: string; rejected?: 'invalid'; gen?: number }>;

/** The store's own answer; the channel adds `NoRootYet`. */
export type LayoutLoadAnswer =
  (Loaded<LayoutDocument> & { docId?: string | null }) | (Unreadable<LayoutDocument> & { docId?: string | null });

export interface LayoutSaveRequest extends SaveBase {
  /** The texts to save. A key left out keeps its stored value. */
  keys?: Partial<LayoutKeys>;
  /** "reset" drops the keys left out and lets an empty list be written. */
  intent?: '' | 'reset';
  /** The document that the page built on. It is only compared, never stored. */
  docId?: string | null;
}

/** The store's own answer; the channels add `NoRootYet`. */
export type LayoutSaveAnswer =
  | Written
  | ReadOnly
  | Conflict<LayoutDocument>
  | (RefusedEmptying<LayoutDocument> & { kept: (keyof LayoutKeys)[] })
  | WriteFailed;
