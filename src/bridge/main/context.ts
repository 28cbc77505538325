import type { Services } from '../../base/main/services.ts';
import type { Shell, ShellWindow } from '../../shell/index.ts';
import type { EventArgs, Events } from '../channels.ts';
import type { Registry } from './registry.ts';

/** How the application runs, fixed at its start. Desktop mode is none of the first three. */
export interface RunModes {
  /** The page runs as the worker of the web gateway. */
  ZUV_WEB_MODE: boolean;
  /** The macOS local platform. */
  ZUV_LOCAL: boolean;
  /** The main process serves a separate web server: the Linux engine, or the local platform's engine side. */
  ZUV_ENGINE_RELAY: boolean;
  PACKAGED_MAIN_SELFTEST: boolean;
}

/** Whether this is an engine on a server. A supervisor starts it again when it ends. */
export const isServerEngine = (modes: RunModes) => modes.ZUV_ENGINE_RELAY && !modes.ZUV_LOCAL;

export const isDesktop = (modes: RunModes) => !modes.ZUV_WEB_MODE && !modes.ZUV_ENGINE_RELAY;

/** What the user has said of folders whose content could run by itself. */
export interface KnownFolders {
  /** Whether what lies in this folder may be used as the user's own: skills, links and the like. */
  isKnown(folder: string): boolean;
  /** The data root itself, with the chats, cards and loops that lie there. */
  isRootKnown(): boolean;
  /**
   * Whether a workspace may have this folder. One outside the data root counts as missing until the user has let it in:
   * a copied root may name any.
   */
  mayWorkIn(folder: string): boolean;
  /** Notes that the user has picked this folder in a dialog, wherever it leads. */
  notePicked(folder: string): void;
  /** Whether `claude` may take up the folder's settings, hooks and MCP servers. */
  mayRunSettings(folder: string): boolean;
  /** Whether it may also take up those that reach the folder while it runs, which nobody can look at before. */
  mayRunArrivals(folder: string): boolean;
}

/** What every feature's `register` gets. The data root has its own owner, `workspaces/main/root.ts`. */
export interface MainContext {
  services: Services;
  modes: RunModes;
  /** The folder of this installation: pointers, credentials, caches, logs. */
  profile: string;
  shell: Shell;
  registry: Registry;
  known: KnownFolders;
  /** The main window, unless there is none or it is destroyed. */
  mainWin(): ShellWindow | undefined;
  /**
   * Resolves when the page has loaded and shows its first view, or has not done so in good time. Whatever the page does
   * not ask for begins here: earlier it would hold up the window.
   */
  pageLoaded: Promise<void>;
  /** Sends an event to the page. Does nothing without a main window. */
  sendToPage<C extends keyof Events>(channel: C, ...value: EventArgs<C>): void;
  /** Builds the application menu again, after something that it shows has changed. */
  buildAppMenu(): void;
  /** Appends a line to `main-errors.log`. Never fails. */
  logError(line: string): void;
}
