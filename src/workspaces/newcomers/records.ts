import type { Clock } from '../../base/clock.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { Api } from '../../bridge/api.ts';
import type { Detailed } from '../../ui/names.ts';
import type { Workspace } from '../records.ts';

/** Those that nobody has decided about yet. */
export interface Undecided {
  workspaces: Workspace[];
  /** Whether the data root itself is new here, and with it whatever belongs to no workspace. */
  root: boolean;
}

/**
 * A kind of thing that comes along with workspaces and would start by itself, such as loops. What is begun here is the
 * user's own: it waits for no answer, also in a workspace that is still undecided.
 */
export interface Companions {
  /**
   * What has come along, or has reached those that brought nothing, in plain words and with its number, such as
   * "2 bucles activos"; nothing when there is none. Undefined while that is not known yet: it is asked again every
   * second, and the question waits.
   */
  describe(newcomers: Undecided): string[] | undefined;
  /**
   * Takes the user's no. True once it stands on disk that none of them will start by itself, now or after a restart.
   * Else it is called again later.
   */
  refuse(newcomers: Undecided): Promise<boolean>;
  /**
   * Tells that `isKnown` lets them in from now on: after a yes, when they brought nothing, and, right after the page's
   * start, the workspaces that were decided about before. Until then, only a data root that was decided about is known.
   * A workspace that brought nothing is told once more when the user lets in what has reached it since. `wasAsked`: he
   * has just said yes to what was described, which may be all that he lets in there.
   */
  welcome?(known: Undecided, wasAsked?: boolean): void;
}

export interface NewcomerQuestion {
  /** The workspaces with what they bring. */
  about: Detailed[];
  text: string;
}

export interface NewcomerPorts {
  clock: Clock;
  storage: KeyValueStorage;
  api: Pick<Api, 'wsMeet' | 'wsDecide' | 'linkProjects'>;
  /** The list of workspaces, in their order. Empty until it is loaded. */
  workspaces(): Workspace[];
  /** Whether the data root was known when the page started: the user's own work waits for no meeting. */
  isRootKnown(): boolean;
  /** Whether the question may be asked now. False while something else wants an answer, or the user is writing. */
  canAsk(): boolean;
  /** Asks the user. Nothing when another question took its place. */
  ask(question: NewcomerQuestion): Promise<'yes' | 'no' | 'later' | undefined>;
  toast(text: string): void;
}

export interface Newcomers {
  /** Adds a kind of thing that comes along. Each joins once, before the first meeting. */
  add(companions: Companions): void;
  /**
   * Finds out who is new. Called after the list was loaded, and whenever a workspace has joined or has another folder.
   * Mostly does nothing.
   */
  meet(): void;
  /**
   * Whether what comes with this folder may start by itself. Null is the data root: its own loops, the manager, the chats
   * of workspaces without a folder.
   */
  isKnown(folder: string | null | undefined): boolean;
  /**
   * Whether the same holds for whatever gets there later. Not for a folder that brought nothing: nobody has said yes to
   * it.
   */
  isTrusted(folder: string | null | undefined): boolean;
  /**
   * Something that waits for a yes has been met, which may have reached a folder in use. `folders`: where companions
   * have found theirs; null is the data root.
   */
  lookAgain(folders?: readonly (string | null)[]): void;
}
