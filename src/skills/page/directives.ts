import { type Answer, attempt, messageOf } from '../../base/answer.ts';
import { encodedDirective, fieldsOf, saidIn, wordsOf } from '../../outcome/directives/directive.ts';
import { refused } from '../../outcome/directives/refusals.ts';
import { called } from '../../outcome/directives/targets.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import { outside } from './outside.ts';
import { repaintSkills } from './view/index.ts';

interface Change {
  name: string;
  category: string;
}

const GLOBAL = 'global';
const LOCKED = 'no está, o su carpeta no se deja cambiar. Mírala en Skills, y pídemelo otra vez.';

/** What a directive would change of a skill. There is one skills folder for all workspaces. */
function changeIn(text: string): Change | undefined {
  const { name, scope = GLOBAL, category } = fieldsOf(text);
  const skill = saidIn(name);
  return skill && scope === GLOBAL ? { name: skill, category: wordsOf(category) } : undefined;
}

const changeDirective = (
  name: string,
  labelOf: (change: Change) => string,
  send: (change: Change) => Promise<Answer>,
): Directive =>
  encodedDirective({
    name,
    read: changeIn,
    async carryOut(change) {
      const answer = await send(change).catch((failure): Answer => ({ ok: false, error: messageOf(failure) }));
      // Carried out, whatever fails at showing it.
      attempt(repaintSkills);
      if (answer.ok) return labelOf(change);
      const refusal = `${labelOf(change)}${answer.error && ` (${answer.error})`}`;
      return refused(name, { refusal, told: LOCKED }, 'skill operation failed', called(change.name));
    },
  });

/** The directives on skills, in the order of the effects. */
export const skillDirectives: readonly Directive[] = [
  // All skills are global, so there is nowhere to move one.
  encodedDirective({ name: 'skill_move', read: () => true, carryOut: () => undefined }),
  changeDirective(
    'skill_delete',
    ({ name }) => `deleted skill “${name}”`,
    ({ name }) => outside.api.skillDelete(name),
  ),
  changeDirective(
    'skill_category',
    ({ name, category }) => `set skill “${name}” category → ${category || '(none)'}`,
    ({ name, category }) => outside.api.skillSetCategory(name, null, category),
  ),
];
