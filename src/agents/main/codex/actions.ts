import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';

const LISTED_MAX = 40;

/** What a run did, for a continuation that must not repeat it. The list says so whenever it is not all. */
export interface ActionList {
  commandStarted(item: unknown, progress: string): void;
  commandCompleted(item: unknown, label: string): void;
  filesChanged(): void;
  /** A tool call, or anything else that has no entry of its own. */
  unlisted(): void;
  /** The commands that have not ended, as the user saw them. */
  running(): string[];
  close(): string[];
}

export function createActionList(): ActionList {
  const entries: string[] = [];
  /** The commands that have not ended, by the CLI's ids. */
  const open = new Map<unknown, string>();
  let commandsStarted = 0;
  let commandsListed = 0;
  let hasUnlisted = false;
  let marked = false;

  function markIncomplete(): void {
    if (!marked) entries.push(ACCIONES_INCOMPLETAS);
    marked = true;
  }

  return {
    commandStarted(item, progress) {
      commandsStarted++;
      if (open.size < LISTED_MAX) open.set(item, progress);
    },
    commandCompleted(item, label) {
      open.delete(item);
      if (!label || entries.length >= LISTED_MAX) return markIncomplete();
      entries.push(`ran ${label}`);
      commandsListed++;
    },
    filesChanged() {
      if (entries.length < LISTED_MAX) entries.push('edited files');
      else markIncomplete();
    },
    unlisted() {
      hasUnlisted = true;
    },
    running: () => [...new Set(open.values())],
    close() {
      if (hasUnlisted || commandsStarted > commandsListed) markIncomplete();
      return entries;
    },
  };
}
