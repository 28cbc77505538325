import { cardOrders } from '../../cards/page/index.ts';
import { loopOrders } from '../../loops/page/index.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import { ruleOrders } from '../../rules/page/index.ts';
import { skillOrders } from '../../skills/page/index.ts';
import { agentOrders } from '../../turns/page/index.ts';
import { vaultOrders } from '../../vault/page/index.ts';

/**
 * What a reply may order, in the order of the effects: credentials, administrator commands, skills, loops, rules, agents and
 * their chats, the board, the computer's sleep, panels. Whatever stands here orders something, so no copy of it acts; a mere
 * report has no row.
 */
export const directives: readonly Directive[] = [
  ...vaultOrders,
  ...skillOrders,
  ...loopOrders,
  ...ruleOrders,
  ...agentOrders.agents,
  ...cardOrders,
  ...agentOrders.sleep,
  ...agentOrders.panels,
];
