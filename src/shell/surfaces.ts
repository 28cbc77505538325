import type { FolderLanguage } from './folder-texts.ts';
import type { ShellWindow } from './window.ts';

/** Standard items bring their own action and keys, and a label when none is given. */
export type MenuRole =
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'selectAll'
  | 'quit'
  | 'appMenu'
  | 'editMenu'
  | 'viewMenu'
  | 'windowMenu';

export interface MenuItem {
  type?: 'separator';
  label?: string;
  role?: MenuRole;
  /** Modifier words and one key joined by "+". "CmdOrCtrl" and "Cmd" mean Control outside macOS. */
  accelerator?: string;
  enabled?: boolean;
  submenu?: MenuItem[];
  click?: () => void;
}

export interface Menus {
  /** Replaces the menu bar of every window. */
  setApplicationMenu(items: MenuItem[]): void;
  applicationMenu(): MenuItem[];
  popup(window: ShellWindow, items: MenuItem[], at: { x: number; y: number }): void;
}

export interface MessageOptions {
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId?: number;
  /** The answer when the box is dismissed or nobody can see it. */
  cancelId: number;
}

export interface FolderOptions {
  title: string;
  /** A sentence under the title. */
  message?: string;
  buttonLabel: string;
  defaultPath?: string;
  /** The folder that the picker opens at cannot be chosen itself. In it, a new one of about this name is offered. */
  newFolder?: string;
  /** Only a folder below this one will do. `reason` says so wherever the user looks for another. */
  within?: { folder: string; reason: string };
  /** The question's language; Spanish when absent. */
  language?: FolderLanguage;
}

/** Asks the user. Dialogs also work before any window exists. */
export interface Dialogs {
  /** Asks for a button. Answers its index. */
  message(options: MessageOptions): Promise<number>;
  /** Tells of an error. Resolves when it was dismissed. Without a display it goes to the log. */
  error(title: string, message: string): Promise<void>;
  /** Asks for one folder, existing or newly made. Null when cancelled or when there is no display. */
  pickFolder(options: FolderOptions): Promise<string | null>;
}

export interface Clipboard {
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
  readPng(): Promise<Uint8Array | null>;
  /** Puts an image there as a PNG. It may have any format that Chromium decodes. */
  writePng(png: Uint8Array): Promise<void>;
  /** The text of a named flavour such as "text/uri-list"; empty when the clipboard has none. */
  readFlavour(name: string): Promise<string>;
}

export interface Tray {
  setImage(png: Uint8Array): void;
  /** Shows them in turn, each for `pause` milliseconds, until the next image is set. */
  animate(pngs: Uint8Array[], pause: number): void;
  /** Has them drawn before they are first shown. */
  prepare(pngs: Uint8Array[]): void;
  /** Sets the text beside the image. An urgent one is red. */
  setTitle(title: string, urgent?: boolean): void;
  setTooltip(tooltip: string): void;
  setMenu(items: MenuItem[]): void;
  onClick(listener: () => void): void;
}

export interface Trays {
  create(png: Uint8Array): Tray;
}

export interface Notifications {
  /** Shows a notification. False when it could not be shown. Never rejects. */
  show(notification: { title: string; body: string; onClick?: () => void }): Promise<boolean>;
}

export type PowerEvent = 'suspend' | 'resume' | 'lock-screen' | 'unlock-screen';

export interface Power {
  on(event: PowerEvent, listener: () => void): void;
}

export interface Opener {
  /** Opens a file or folder with its default program. Answers an error text, empty on success. */
  openPath(path: string): Promise<string>;
  /** Opens a file in the text editor, whatever its kind. Answers an error text, empty on success. */
  openText(path: string): Promise<string>;
  /** Opens an address in the user's browser. Rejects when none could be started. */
  openExternal(address: string): Promise<void>;
  /** Shows a file or folder in the folder that holds it. Answers an error text, empty on success. */
  showInFolder(path: string): Promise<string>;
}
