import type { Directive } from '../../outcome/reply-outcome.ts';

/** What a reply may order of skills. */
export const skillOrders: readonly Directive[] = [];
