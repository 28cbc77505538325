// What an agent was still doing when its run was cut. Nobody knows how far that came, so it must be looked at before it
// is done again. It stands in its place among the run's actions, with a mark.

/** Its sign is that of whatever failed, so that nobody takes such an action for proof of work. */
const MARK = '⚠ A medias: ';

export const isUnfinished = (action: string): boolean => action.startsWith(MARK);

export const asUnfinished = (action: string): string => (isUnfinished(action) ? action : MARK + action);

/** The action as it was told, without the mark. */
export const asTold = (action: string): string => (isUnfinished(action) ? action.slice(MARK.length) : action);

/** Lists of actions as one, each of them once: what was told of it last counts. */
export function joinedActions(...lists: (readonly string[])[]): string[] {
  return [...new Map(lists.flat().map((action) => [asTold(action), action])).values()];
}
