import { attemptAsync } from '../../../base/answer.ts';
import { directiveNames } from '../../../outcome/order-names.ts';
import type { Directive, ReplyTurn } from '../../../outcome/reply-outcome.ts';

/**
 * Carries out the directives of the reply, and answers the text that is left. Agent and user hear of whatever nobody took.
 * Nothing once the turn has lost its panel.
 */
export async function carryOut(
  directives: readonly Directive[],
  text: string,
  turn: ReplyTurn,
): Promise<string | undefined> {
  const { directives: allowed } = turn.host;
  let rest = text;
  let names = directiveNames(rest);
  for (const directive of directives) {
    const isGiven = (name: string) => names.has(name.toLowerCase()) && allowed?.includes(name) !== false;
    if (!directive.names.some(isGiven)) continue;
    rest = (await attemptAsync(() => directive.run(rest, turn))) ?? rest;
    if (!turn.owns()) return undefined;
    names = directiveNames(rest);
  }
  for (const name of names) turn.actions.push(`⚠ ${name}: this could not be carried out`);
  return rest;
}
