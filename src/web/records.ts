// What the server and a browser say to each other, and how both know the page that runs on the server.

export interface TextRecord {
  /** "n" and a number that no other node of the page ever gets. */
  id: string;
  text: string;
}

export interface ElementRecord {
  id: string;
  /** The element's name, in lower case but for some of SVG. */
  tag: string;
  attrs: Record<string, string>;
  /** Live properties: `value`, `checked`, `selectedIndex`, `open`, `scrollTop`, `scrollLeft`, `editorVersion`. */
  props: Record<string, string | number | boolean>;
  children: PageRecord[];
}

/** A node of the page. It never changes once it is made, so the same object always means the same content. */
export type PageRecord = TextRecord | ElementRecord;

export interface FocusRecord {
  id: string;
  start: number | null;
  end: number | null;
}

/** The page as its own side captures it. */
export interface PageCapture {
  /** Grows with every change. */
  revision: number;
  /** Changes when the page comes to ask or to show something else, so that no input lands on what took its place. */
  context: string;
  focus: FocusRecord | null;
  /** Large images of the tree by the token that stands for them there, unless the server holds them already. */
  inline: Record<string, string>;
  /** What is known of the document around the tree: the attributes of its root element. */
  document: { attrs: Record<string, string> };
  tree: ElementRecord;
}

/** A folder question of the server, or a look through its files. */
export interface NativeDialog {
  id: string;
  kind: 'folder' | 'browse';
  title: string;
  /** A sentence under the title. */
  message?: string;
  /** The handle of the folder that it opens at. A browser never names a path. */
  defaultFolder: string;
  /** The free name of a new folder, when one is offered. Then `defaultFolder` cannot be chosen itself. */
  newFolder?: string;
}

export interface FolderEntry {
  id: string;
  name: string;
  /** The path, for the user to read. */
  path: string;
}

/** What a browser sees of a folder. */
export interface FolderListing {
  current: FolderEntry;
  /** The folder around it; null at the data root. */
  parent: FolderEntry | null;
  children: FolderEntry[];
  files: { name: string; url: string }[];
  /** Set when it holds more than is listed. */
  hasMore?: true;
}

/** Something that the application opens or copies, and that only the browser can. */
export type Offer =
  | { kind: 'link' | 'download'; url: string; isBackup?: true }
  | { kind: 'folder'; folder: string }
  | { kind: 'clipboard'; text: string };

export type LinkEntry = { id: string; at: number } & Offer;

export interface MenuEntry {
  id: string;
  label: string;
}

/** A sign-in to a provider that waits for the user. */
export interface AuthAttempt {
  id: string;
  provider: string;
  kind: 'auth';
  title: string;
  /** Whether the provider gives the user a code, which the program waits for. */
  needsCode: boolean;
  /** The address of the provider's page. Empty until the program has told it. */
  url: string;
  /** The code that the user types there. Empty until the program has told it. */
  code: string;
  /** Where `url` may lead: origins with their paths. */
  pages: string[];
  /** What the program says of the last code, while it waits for another. */
  complaint?: string;
}

/** An input whose effect began and was never confirmed. It blocks every other until the user has looked at it. */
export interface UnconfirmedInput {
  key: string;
  event: string;
  node: string;
  at: number;
}

/** An agent's task that an earlier start of the server left without an outcome. */
export interface InterruptedExecution {
  reqId: string;
  convId: string;
  owners: string[];
  at: number;
  /** The title of its chat, for the user to read. */
  title?: string;
}

/** What a browser gets. Equal states give equal texts, so the order of its fields is fixed. */
export interface PageSnapshot {
  /** Names the server's start: each has a new one. */
  epoch: string;
  revision: number;
  context: string;
  tree: PageRecord | null;
  document: { attrs: Record<string, string> };
  focus: FocusRecord | null;
  native: NativeDialog | null;
  auth: AuthAttempt | null;
  links: LinkEntry[];
  menu: MenuEntry[];
  /** The tab that may act. */
  controller: string | null;
  controlVersion: number;
  /** What an input must carry. Replaced whenever earlier input must not act any more. */
  fence: string;
  pending: UnconfirmedInput[];
  recovery: InterruptedExecution[];
}

/** One input of the user. */
export interface WebCommand {
  id: string;
  seq: number;
  epoch: string;
  /** The record that the input is for. */
  node: string;
  event: string;
  data: Record<string, unknown>;
  /** The context of the view in which the user made it. */
  context: string;
}

/** What an input has brought about. */
export interface CommandResult {
  /** "interaction" when nothing had to be saved. */
  state: 'persisted' | 'interaction';
  revision: number;
  at?: number;
  /** The version of the rich field that it was for. */
  editorVersion?: number | null;
  /** True when the page kept the browser from its own reaction. */
  prevented?: boolean;
  /** What the field that the user was in last holds now, after a key or a click. */
  edited?: { node: string; value: string };
}
