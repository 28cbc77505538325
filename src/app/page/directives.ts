import { cardDirectives } from '../../cards/page/index.ts';
import { loopDirectives } from '../../loops/page/index.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import { ruleDirectives } from '../../rules/page/index.ts';
import { skillDirectives } from '../../skills/page/index.ts';
import { agentDirectives } from '../../turns/page/index.ts';
import { vaultDirectives } from '../../vault/page/index.ts';

/**
 * What a reply may do, in the order of the effects: credentials, administrator commands, skills, loops, rules, agents and
 * their chats, the board, the computer's sleep, panels. Whatever stands here has an effect, so no copy of it acts; a mere
 * report has no row.
 */
export const directives: readonly Directive[] = [
  ...vaultDirectives,
  ...skillDirectives,
  ...loopDirectives,
  ...ruleDirectives,
  ...agentDirectives.agents,
  ...cardDirectives,
  ...agentDirectives.sleep,
  ...agentDirectives.panels,
];
