// What the two halves of the shell agree on.
import type { ContextMenuRequest } from './window.ts';

/** Where a blocked page fetches its answer while the worker cannot be reached. It never leaves the browser. */
export const ANSWER_ADDRESS = 'https://shell.invalid/answer';

/** The global under which the bridge script finds its `Slot`, until it has run. */
export const SLOT = '__shellSlot';

/** The most that page storage holds: keys and values together, in characters. */
export const STORAGE_LIMIT = 16 * 2 ** 20;

/** The longest piece of an answer to a blocking call, in characters. */
export const ANSWER_PIECE = 65_536;

/**
 * The signs by which the main process tells the pieces apart that a page posts. Each piece is its document's secret,
 * one of these, and data, which is base64 for `blobData`, `more` and `endOfRun`. A piece of an answer is `more` or
 * `last`, and text.
 */
export const Mark = {
  hello: 'h',
  forget: 'f',
  blobSize: 'B',
  blobData: 'b',
  more: '+',
  endOfRun: 'r',
  last: '=',
} as const;

/** A request of the page. One to `shell` is for the shell itself, and its channel is a `ShellChannel`. */
export type Request = [
  kind: 'invoke' | 'send' | 'call-by-worker' | 'call-by-address',
  to: 'application' | 'shell',
  id: number,
  channel: string,
  args: unknown[],
];

export type ShellChannel = 'storage:read' | 'storage:change' | 'storage:edit';

export type Outcome = [ok: true, value: unknown] | [ok: false, message: string];

export type Delivery = [kind: 'event', channel: string, value: unknown] | [kind: 'reply', id: number, outcome: Outcome];

export type IsolatedReport =
  | { kind: 'ready' }
  | { kind: 'presence'; visible: boolean; focused: boolean }
  | { kind: 'context-menu'; request: ContextMenuRequest }
  | { kind: 'surfaces'; message: unknown };

/** What the main process hands a world's script. The script adds what the main process calls. */
export interface Slot {
  post(piece: string): void;
  /** Known to this window and the main process only. */
  key: string;
  arguments: string[];
  title: string;
  bare: boolean;
  menuBar: boolean;
  /** The page waits until each change of its storage is on disk, or is refused. */
  awaitsStorage: boolean;
}

export const withoutFragment = (url: string) => url.replace(/#.*/s, '');
