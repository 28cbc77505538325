// What of the user's own words goes along with his chats. He is asked for each part.
import { ruleBook } from '../../rules/page/index.ts';
import { create } from '../../ui/page/index.ts';
import { PROMPT_MAX, RULE_LENGTH_MAX, RULES_MAX } from '../chats/owner-context.ts';
import type { Along } from '../records.ts';
import { promptIn } from './chats.ts';

const HEADING = 'También va, con los cambios que hagas después:';
const PROMPT = 'Las instrucciones del espacio de trabajo (PROMPT.md o CLAUDE.md)';
const FORMER_PROMPT = 'Las instrucciones del espacio en que estaba, como eran entonces';
const RULES = 'Tus reglas para los agentes';
const PROMPT_CUT = 'De las instrucciones, que son muy largas, viaja sólo el principio. ';
const RULES_CUT = `De las reglas viajan las ${RULES_MAX} primeras, y de cada una, ${RULE_LENGTH_MAX} caracteres. `;

const tick = (id: string, label: string, checked: boolean) => {
  const box = create('input', { type: 'checkbox', id, checked });
  return { box, row: create('label', { className: 'oc-tick' }, box, label) };
};

/**
 * Makes a tick for each part. Without `chosen`, both are set where there is something to send.
 */
export function alongTicks(srcFolder: string | null, chosen?: Along) {
  const own = ruleBook.active();
  const prompt = tick('shPrompt', srcFolder ? PROMPT : FORMER_PROMPT, chosen?.prompt ?? srcFolder !== null);
  const rules = tick('shRules', RULES, chosen?.rules ?? own.length > 0);
  const cuts = create('p', { className: 'oc-body' });
  if (own.length > RULES_MAX || own.some((rule) => rule.trim().length > RULE_LENGTH_MAX)) cuts.append(RULES_CUT);
  // A workspace without a folder has no instructions.
  const rows = srcFolder || chosen?.prompt ? [prompt.row, rules.row] : [rules.row];

  let isUntouched = !chosen;
  prompt.box.addEventListener('change', () => {
    isUntouched = false;
  });
  void promptIn(srcFolder).then((text) => {
    if (isUntouched && text !== null && !text.trim()) prompt.box.checked = false;
    if (text && text.length > PROMPT_MAX) cuts.append(PROMPT_CUT);
  });

  return {
    element: create('div', { className: 'oc-ticks', role: 'group', ariaLabel: HEADING }, HEADING, ...rows, cuts),
    chosen: (): Along => ({ prompt: prompt.box.checked, rules: rules.box.checked }),
  };
}
