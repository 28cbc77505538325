import type { Services } from '../../base/main/services.ts';
import type { ShellWindow } from '../window.ts';

/** The shell's own script in one window: a world that the page cannot reach. */
export interface IsolatedWorld {
  window: ShellWindow;
  /** Plain JSON data. Lost while the window has no document. */
  post(message: unknown): void;
  onMessage(listener: (message: unknown) => void): void;
  /** Runs for every new document, as soon as `post` reaches it. */
  onReady(listener: () => void): void;
  /** A protocol command on the page's session. */
  command<Result = unknown>(method: string, params?: object): Promise<Result>;
}

/** What menus, dialogs, tray and clipboard need of the browser. */
export interface SurfaceHost {
  services: Services;
  /** False when the browser runs headless: nobody can answer a dialog. */
  hasDisplay: boolean;
  /** Runs for every window of the application, at its creation. */
  onWindow(listener: (world: IsolatedWorld) => void): void;
  /** A small window with an empty document, for a dialog without a page. It is no window of the application. */
  openBareWindow(options: { title: string; width: number; height: number }): IsolatedWorld;
  quit(): void;
}
