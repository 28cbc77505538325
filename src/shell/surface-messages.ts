// What the two halves of menus, tray, dialogs and clipboard say to each other.
import type { Accelerator } from './accelerator.ts';
import type { FolderLanguage } from './folder-texts.ts';

export interface ItemView {
  /** The item's path of labels: the same item has the same id in a rebuilt menu, and no other item gets it. */
  id: string;
  label: string;
  enabled: boolean;
  hint?: string;
  /** Absent where the browser acts on the key by itself. */
  keys?: Accelerator;
  submenu?: EntryView[];
}

export type EntryView = ItemView | 'separator';

export interface TrayView {
  title: string;
  urgent: boolean;
  tooltip: string;
  entries: EntryView[];
}

export interface BoxView {
  type: 'message' | 'error';
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
}

export interface FolderListing {
  path: string;
  folders: string[];
  /** Why the last step failed, or the listed folder will not do, or that the list was cut. */
  note: string;
  /** Set when the listed folder will not do. A new one in it may, unless it lies elsewhere altogether. */
  refused?: 'itself' | 'altogether';
  /** The free name of a new folder, offered in place of the listed one, which cannot be chosen. */
  offer?: string;
}

export interface FolderView extends FolderListing {
  type: 'folder';
  title: string;
  message: string;
  buttonLabel: string;
  language: FolderLanguage;
}

export type DialogView = BoxView | FolderView;

/** `path` is what stands in the path field; `name` leads on from the listed folder. */
export type FolderStep =
  { step: 'go' | 'choose'; path: string } | { step: 'enter' | 'make' | 'choose-new'; name: string };

export type DialogReply = { step: 'button'; index: number } | { step: 'dismiss' } | FolderStep;

export type ToPage =
  | { surface: 'bar'; entries: EntryView[] }
  | { surface: 'popup'; entries: EntryView[]; x: number; y: number }
  | { surface: 'tray'; tray: TrayView }
  | ({ surface: 'tray-image' } & TrayPicture)
  | { surface: 'tray-ahead'; images: string[] }
  | { surface: 'font'; woff2: string }
  | { surface: 'dialog'; id: number; view: DialogView | null };

/** Several images take turns, each for `pause` milliseconds. */
export interface TrayPicture {
  /** PNGs in Base64. */
  images: string[];
  pause: number;
}

export type MenuName = 'bar' | 'popup' | 'tray';

export type ToMain =
  | { surface: 'choice'; menu: MenuName; id: string }
  | { surface: 'tray-click' }
  | { surface: 'notification-click'; id: number }
  | { surface: 'dialog-reply'; id: number; reply: DialogReply };

export type Listen<All extends { surface: string }> = <Name extends All['surface']>(
  name: Name,
  listener: (message: Extract<All, { surface: Name }>) => void,
) => void;

/** Hears the messages of the surfaces alone: the line also carries the window's other business. */
export function listenOn<All extends { surface: string }>(line: {
  onMessage(listener: (message: unknown) => void): void;
}): Listen<All> {
  return (name, listener) =>
    line.onMessage((message) => {
      if ((message as Partial<All> | null)?.surface === name) listener(message as Parameters<typeof listener>[0]);
    });
}

/** The global of the isolated world that holds its `PageTools`. */
export const TOOLS = 'surfaceTools';

/** What the main process asks of the isolated world and waits for. Bytes cross as pieces of base64. */
export interface PageTools {
  /** False when the browser shows no notifications. */
  notify(id: number, title: string, body: string): boolean;
  /** Whether the document lacks the focus. The page then hears nothing of focus until `returnFocus`. */
  borrowFocus(): boolean;
  returnFocus(): void;
  /** Holds the clipboard's bytes of that type and answers their number; null when it has none. */
  readClipboard(type: string): Promise<number | null>;
  takePiece(start: number, end: number): string;
  addPiece(start: number, base64: string): void;
  writeClipboard(type: string): Promise<void>;
  /** Whether a paste can be caught: false when it would not come past the shell. */
  canCatchPaste(): boolean;
  /** The text of that flavour in the paste that was caught. */
  caughtText(type: string): string;
  caughtFiles(): unknown[];
}

/**
 * The keys that carry edit commands, which reach the browser only on a key press. Keyboards do not have these two: one
 * is for commands meant for the page, one for a paste that the shell catches to see what the clipboard holds.
 */
export const CARRIER_KEYS = { edit: 'Execute', catchPaste: 'Props' };
