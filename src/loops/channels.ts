import type { Answer } from '../base/answer.ts';
import type {} from '../bridge/channels.ts';
import type { StoredLoop } from './records.ts';

export interface LoopsSaveRequest {
  loops: StoredLoop[];
  /** The folders of all workspaces, so that a file whose last loop is gone is emptied. */
  folders: (string | undefined)[];
}

export interface LoopsSaved {
  /** Folders that are gone. Their loops were not written. */
  away?: string[];
}

export interface LoopsUnsaved {
  /**
   * Scopes (null: the data root's) whose files were left alone, because they may hold loops that the page was never told
   * of: not read yet, unreadable, or changed by another writer. The page loads them, merges, and saves again. A scope
   * whose folder is gone is passed over, and is no failure.
   */
  unread?: (string | null)[];
}

export interface GateRequest {
  /** The shell command. A blank one fires at once. */
  cmd: string;
  cwd?: string | null;
  /** Lets `chat:abort` stop the gate. */
  reqId?: string;
}

export interface GateAnswer {
  fired: boolean;
  output: string;
  error?: string;
  /** Why the gate has said neither yes nor no: it cannot run, or it was ended. */
  unanswered?: 'failed' | 'stopped';
  /** Web mode: the page confirms it once the outcome of the pass is saved. */
  webExecutionId?: string;
}

declare module '../bridge/channels.ts' {
  interface Invokes {
    'loops:load'(folders: (string | undefined)[]): StoredLoop[];
    'loops:save'(request: LoopsSaveRequest): Answer<LoopsSaved, LoopsUnsaved>;
    'loop:gate'(request: GateRequest): GateAnswer;
  }
  interface Events {
    /** A file of loops could not be understood. It is kept under a name of its own, and told once. */
    'loops:damaged': undefined;
  }
}
