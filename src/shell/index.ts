// All that the application sees of the desktop. A different shell implements these and nothing else changes.
export type * from './page-storage.ts';
export type * from './surfaces.ts';
export * from './window.ts';

import type { Clipboard, Dialogs, Menus, Notifications, Opener, Power, Trays } from './surfaces.ts';
import type { ShellWindow, SiteOptions, SiteWindow, WindowOptions } from './window.ts';

export const OLDEST_CHROMIUM = 140;

export interface LifecycleEvents {
  'second-launch': undefined;
  activate: undefined;
  /** The last window has closed. Not told during a quit. */
  'all-windows-closed': undefined;
  /** There can be no window: one sentence for the user that says why. */
  'browser-failed': string;
}

export interface Lifecycle {
  /** False when another process holds this profile; that one then gets `second-launch`. */
  takeSingleInstanceLock(): Promise<boolean>;
  /** Starts the browser in the background, so that the first window need not wait for it. */
  warmUp(): void;
  on<E extends keyof LifecycleEvents>(event: E, listener: (value: LifecycleEvents[E]) => void): void;
  /** Runs when a quit begins. The pages live on until it is done. */
  beforeQuit(hook: () => void | Promise<void>): void;
  /** Runs once every page has saved and closed. The process waits for it. */
  willQuit(hook: () => void | Promise<void>): void;
  /** The orderly end: `beforeQuit`, pages save and close, `willQuit`, exit code 0. Signals take this road too. */
  quit(): void;
  /** The hard end: no hooks and no save, but no browser stays behind and page storage keeps what it received. */
  exit(code: number): never;
  /**
   * Starts the application again once this process has ended, by either road: with the command of this start, unless
   * told another.
   */
  relaunch(command?: string[]): void;
}

export interface Windows {
  /** Answers at once. What is asked of the window before it exists is carried out when it does. */
  create(options: WindowOptions): ShellWindow;
  /**
   * For an application whose other windows hold no frames: those of the site may load any address. Its links to itself
   * may open more windows.
   */
  openSite(options: SiteOptions): SiteWindow;
  /** How many windows of `create` are open. */
  count(): number;
}

export interface Surfaces {
  menus: Menus;
  dialogs: Dialogs;
  clipboard: Clipboard;
  trays: Trays;
  notifications: Notifications;
  power: Power;
  opener: Opener;
}

export interface Shell extends Surfaces {
  lifecycle: Lifecycle;
  windows: Windows;
}
