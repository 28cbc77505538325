import { KB_PRIOS } from '../../live/priorities.ts';

/** A stored value that is none of them looks like "Media", as its label does. */
export const priorityClass = (priority: string | undefined): string =>
  `prio-${!priority || Object.hasOwn(KB_PRIOS, priority) ? priority || 'none' : 'med'}`;
