import type { Directive } from '../../outcome/reply-outcome.ts';

/**
 * What a reply may order, in the order of the effects: credentials, administrator commands, skills, rules, agents and
 * their chats, the board, the computer's sleep, panels.
 */
export const directives: readonly Directive[] = [];
