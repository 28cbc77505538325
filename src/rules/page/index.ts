import { APP_NAME } from '../../base/product.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import { encodedDirective, fieldsOf } from '../../outcome/directives/directive.ts';
import { refused } from '../../outcome/directives/refusals.ts';
import { toldAs } from '../../outcome/line-text.ts';
import type { RuleBook } from '../../outcome/ports.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import { RULE_EDITS, type RuleEdit } from '../edits.ts';
import { storedRules } from '../list.ts';
import { NONNEG, outside, saveNonNeg } from './list.ts';
import { buildRulesTail } from './tail.ts';

export { NONNEG } from './list.ts';
export { type Card, paintCards, startCards } from './view/cards.ts';
export { draftIds, hasDraft } from './view/drafts.ts';
export { openEditor, startEditor } from './view/editor.ts';
export { renderNonNeg } from './view/index.ts';

const NOT_STORED = `, only until ${APP_NAME} closes: its storage is full`;
const UNTIL_CLOSED = `Tus reglas solo valen hasta que cierres ${APP_NAME}: no queda sitio para guardarlas. Borra chats que no necesites.`;

/** How long the first reading of the rules waits. The start has more urgent things to do. */
const AFTER_START = 1000;

export function start(context: PageContext): void {
  Object.assign(outside, context);
  NONNEG.splice(0, NONNEG.length, ...storedRules(context.storage, context.clock));
  // The first reading of the rules takes some milliseconds, which would keep the page still at the first Enter.
  context.clock.after(AFTER_START, () => ruleBook.tail());
}

const ownRules = () => NONNEG.flatMap(({ enabled, text }) => (enabled ? text : []));

const active = (owners: readonly string[] = ownRules()) => owners.filter((text) => text.trim());

export const ruleBook: RuleBook = { active, tail: (owners) => buildRulesTail(active(owners)) };

const ruleDirective = ({ name, done, apply }: RuleEdit): Directive =>
  encodedDirective({
    name,
    read: fieldsOf,
    carryOut(payload) {
      const refusal = apply(NONNEG, payload, outside.clock);
      if (refusal) return refused(name, refusal);
      return saveNonNeg() ? done : toldAs(done + NOT_STORED, UNTIL_CLOSED);
    },
  });

export const ruleDirectives = RULE_EDITS.map(ruleDirective);
