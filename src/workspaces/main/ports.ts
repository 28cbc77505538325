import type { Services } from '../../base/main/services.ts';

/** What a workspace purge needs of the turn engine. */
export interface TurnFolders {
  /** The working folders of the turns that run and of those that have ended, by request id. */
  folders(): ReadonlyMap<string, string>;
  isLive(reqId: string): boolean;
  /** Asks a turn to end. It has ended when `isLive` says so. */
  abort(reqId: string, reason: string): void;
}

/**
 * Tells which processes agents have started, by their ids. Whatever the user has started himself, or may be working in,
 * is not among them.
 */
export type AgentProcesses = (services: Services) => Promise<ReadonlySet<number>>;

/** What the skills and the prompts do in a folder whose project is linked. */
export interface LinkPorts {
  /** Settles once projects may be linked. The page asks for that as it boots, and waits for none. */
  linksAllowed(): Promise<void> | undefined;
  /** Makes the folder's `PROMPT.md` exist. */
  ensurePromptFile(folder: string): void | Promise<void>;
  /** Moves the workspace's own skills into the global skills folder. */
  ensureWorkspaceSkills(folder: string): void | Promise<void>;
}

/** What a deletion that was cut short needs, to take along more than the files. */
export interface DeletedRecords {
  /** Takes the workspaces on that folder out of the layout on disk. Answers their names; nothing when that failed. */
  unlist(folder: string): string[] | undefined;
  /** Whether every change of the chats until now is on disk. */
  chatsSaved(): Promise<boolean>;
}
