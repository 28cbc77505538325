/**
 * The event on the page's `window` before it closes. Its listeners have time and may make blocking calls of any size.
 */
export const SAVE_EVENT = 'shell:save';

/** The events of a window after which the page that it showed is no more. */
export const PAGE_ENDINGS = ['navigation-start', 'process-gone', 'closed'] as const;

export type Permission =
  | 'clipboard-read'
  | 'clipboard-sanitized-write'
  | 'notifications'
  | 'media'
  | 'fullscreen'
  | 'pointerLock'
  | 'display-capture';

export interface Sender {
  window: ShellWindow;
  mainFrame: boolean;
  /** The frame's address, without its fragment. */
  url: string;
}

/** A message from a page. Values are copies of plain data: byte arrays, undefined, NaN and -0 arrive as they left. */
export interface Message {
  channel: string;
  args: unknown[];
  sender: Sender;
}

/** Gets a page's messages in the order the page sent them, whatever their kind and size. */
export interface MessageReceiver {
  /** The result settles the page's promise; a failure rejects it with the same message. */
  invoke(message: Message): unknown;
  send(message: Message): void;
  /** The page is blocked until the result, which may be a promise, is there; a failure is thrown in the page. */
  call(message: Message): unknown;
}

/** The page's end of the messages. Only the bridge script ever holds it. */
export interface PageTransport {
  readonly arguments: readonly string[];
  invoke(channel: string, args: unknown[]): Promise<unknown>;
  send(channel: string, args: unknown[]): void;
  call(channel: string, args: unknown[]): unknown;
  listen(channel: string, listener: (value: unknown) => void): void;
}

/** How a window is made. It never leaves its document and opens no other window. */
export interface WindowOptions {
  /** Absolute path of the document. */
  page: string;
  /** Absolute path of the script that runs before the page's first one and calls `connect` of `shell/page`. */
  bridgeScript: string;
  bridgeArguments: string[];
  receiver: MessageReceiver;
  title: string;
  backgroundColor: string;
  /** What the page may do. Granted to file addresses only; every other permission is refused. */
  permissions: readonly Permission[];
  /** False keeps timers and frames running while nobody sees the window. */
  backgroundThrottling: boolean;
  /** How it appears once there is something to see. */
  appear: 'maximized' | 'hidden';
  /** False leaves out the menu bar and the room for it. */
  menuBar?: boolean;
  /** How long after `unresponsive` the shell ends the page's process, in ms. Without it, as soon as for any window. */
  hungAfter?: number;
}

/** A server on this computer that is the application's own. Its page has no bridge to the main process. */
export interface SiteOptions {
  /** Its first address. The site is all that lies at the same origin. */
  url: string;
  backgroundColor: string;
  /** What the site may do. Granted to its origin alone. */
  permissions: readonly Permission[];
  /** Whether the server is there. Asked at each request to the site; while it is false, none leaves the browser. */
  isServed(): boolean;
  /** The document, in HTML, that the window shows while the server is not there. */
  whileAbsent: string;
  /**
   * A header that goes with what the window's own page asks of the site. No frame in it and no other window can send
   * it.
   */
  header: { name: string; value: string };
  /** Gets the web and mail addresses elsewhere to which a link leads. The window stays where it is. */
  openElsewhere(url: string): void;
}

export interface ContextMenuRequest {
  x: number;
  y: number;
  editable: boolean;
  selection: string;
  canCut: boolean;
  canCopy: boolean;
  canPaste: boolean;
}

export interface WindowEvents {
  focus: undefined;
  blur: undefined;
  show: undefined;
  hide: undefined;
  closed: undefined;
  /** The main frame begins to load a new document. A refused navigation never begins. */
  'navigation-start': undefined;
  'load-finished': undefined;
  /** The page's thread does not answer. Waiting for a slow blocking call does not count. */
  unresponsive: undefined;
  responsive: undefined;
  /**
   * The page's process, or the whole browser ("browser-gone"), is lost. Also when the shell ended it: on `crash`
   * ("killed"), or because the page stayed unresponsive or held up a reload ("unresponsive"). Never during a close.
   */
  'process-gone': { reason: string; exitCode: number | undefined };
  /** A right click that the page left alone. */
  'context-menu': ContextMenuRequest;
}

export interface ShellWindow {
  /** The address of its document. */
  readonly url: string;
  on<E extends keyof WindowEvents>(event: E, listener: (value: WindowEvents[E]) => void): void;
  /** Sends an event to the page's listeners. Lost while there is no page. */
  send(channel: string, value?: unknown): void;
  /**
   * Evaluates an expression in the page and awaits its value. Rejects when it throws or the document goes; stays
   * pending while the page hangs.
   */
  evaluate(expression: string, world?: 'main' | 'isolated'): Promise<unknown>;
  /** Shows the window, also a minimized one. */
  show(): void;
  hide(): void;
  focus(): void;
  maximize(): void;
  /** Has the page laid out in this size from now on, whatever that of the window. */
  setContentSize(size: { width: number; height: number }): void;
  /** Adds styles that the present document neither sees among its own nor can take away. */
  addStyles(css: string): Promise<void>;
  /** Loads the page anew, also after a crash of it or of the whole browser. */
  reload(): void;
  /** Ends the page's process at once, even in an endless loop. `process-gone` follows. */
  crash(): void;
  /** Lets the page save, then closes. */
  close(): Promise<void>;
  isDestroyed(): boolean;
  isVisible(): boolean;
  isFocused(): boolean;
  isLoading(): boolean;
  isCrashed(): boolean;
}

/** A window that shows a site, on which only its user acts. */
export type SiteWindow = Pick<ShellWindow, 'show' | 'focus' | 'reload' | 'close' | 'isDestroyed' | 'isCrashed'>;
