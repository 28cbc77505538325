import type { CardPriority } from '../../conversations/card-fields.ts';
import { type TextKey, t } from '../../ui/strings.ts';

/** The priorities with their labels, from the least to the most urgent. */
export const KB_PRIOS = {
  none: 'kbPrioNone',
  low: 'kbPrioLow',
  med: 'kbPrioMed',
  high: 'kbPrioHigh',
  urgent: 'kbPrioUrgent',
} as const satisfies Record<CardPriority, TextKey>;

/** The label of a priority. A stored value that is none of them reads as "Media". */
export const priorityLabel = (priority: string): string =>
  t(Object.hasOwn(KB_PRIOS, priority) ? KB_PRIOS[priority as CardPriority] : 'kbPrioMed');

/** The class that colours a priority. A stored value that is none of them looks like "Media", as its label does. */
export const priorityClass = (priority: string | undefined): string =>
  `prio-${!priority || Object.hasOwn(KB_PRIOS, priority) ? priority || 'none' : 'med'}`;
