import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';
import { asUnfinished } from '../../unfinished.ts';

const LISTED_MAX = 40;

/** What a run did, for a continuation that must not repeat it. The list says so whenever it is not all. */
export interface ActionList {
  /** `progress`: what the user sees of it meanwhile. */
  started(item: unknown, progress: string): void;
  /** `entry`: what the list says of it; empty when nobody can tell. */
  completed(item: unknown, entry: string): void;
  /** A tool call, or anything else that has no entry of its own. */
  unlisted(): void;
  /** What has not ended, as the user saw it. */
  running(): string[];
  /** `isCut`: what still runs has ended with the agent, in the middle of its work. */
  close(isCut: boolean): string[];
}

export function createActionList(): ActionList {
  const entries: string[] = [];
  /** What has not ended, by the CLI's ids. */
  const open = new Map<unknown, string>();
  let isIncomplete = false;

  const running = () => [...new Set(open.values())];

  return {
    started(item, progress) {
      if (open.size < LISTED_MAX) open.set(item, progress);
      else isIncomplete = true;
    },
    completed(item, entry) {
      open.delete(item);
      if (entry && entries.length < LISTED_MAX) entries.push(entry);
      else isIncomplete = true;
    },
    unlisted() {
      isIncomplete = true;
    },
    running,
    close(isCut) {
      const cut = isCut ? running().map(asUnfinished) : [];
      const isWhole = !isIncomplete && (isCut || open.size === 0);
      return [...entries, ...cut, ...(isWhole ? [] : [ACCIONES_INCOMPLETAS])];
    },
  };
}
