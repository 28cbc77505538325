import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';

const LISTED_MAX = 40;

/** What a run did, for a continuation that must not repeat it. The list says so whenever it is not all. */
export interface ActionList {
  commandStarted(): void;
  commandCompleted(label: string): void;
  filesChanged(): void;
  /** A tool call, or anything else that has no entry of its own. */
  unlisted(): void;
  close(): string[];
}

export function createActionList(): ActionList {
  const entries: string[] = [];
  let commandsStarted = 0;
  let commandsListed = 0;
  let hasUnlisted = false;
  let marked = false;

  function markIncomplete(): void {
    if (!marked) entries.push(ACCIONES_INCOMPLETAS);
    marked = true;
  }

  return {
    commandStarted: () => void commandsStarted++,
    commandCompleted(label) {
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
    close() {
      if (hasUnlisted || commandsStarted > commandsListed) markIncomplete();
      return entries;
    },
  };
}
