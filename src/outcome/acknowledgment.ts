// Whether a reply only promises the work that the user has ordered.
import type { MaybeText } from '../base/prose.ts';
import { hangsOnUser, simple, words } from './checks/promises.ts';
import { ownWords } from './own-words.ts';

const ORDER = words('create|update|fix|implement|publish|build|haz|crea|actualiza|corrige|implementa|publica');

/** What the agent says that it will do. "I'll need the key" and "voy a dejarlo así" promise no work. */
const FUTURE = [
  "(?:i'll|i will) (?:now )?(?:do|create|write|update|fix|implement|publish|build|make|start|check)",
  'voy a (?:hacer|crear|escribir|actualizar|corregir|arreglar|implementar|publicar)(?:l[oa]s?)?',
  '(?:hare|creare|escribire|actualizare|corregire|arreglare|implementare|publicare)',
].join('|');
const PROMISE = words(FUTURE);
const ADMISSION = words(
  'no (?:draft|file|change|post)s? (?:was|were) (?:created|made|published)',
  'nothing (?:was|has been) (?:created|done)',
  'no (?:se ha|he) (?:creado|hecho|publicado)',
);
const COURTESY = '(?:(?:understood|got it|sure|of course|right|ok|entendido|de acuerdo|claro)[.!,:\\s]+)?(?:l[oa]s? )?';
/** Behind a colon, the work itself may stand. */
const LONE_PROMISE = new RegExp(`^${COURTESY}(?:${FUTURE})(?!\\w)[^.!?:\\n]*[.!?]?$`);

/** Whether the reply only promises the work that `task` asked for. */
export function acknowledgment(text: MaybeText, task: MaybeText): boolean {
  const order = simple(task ?? '');
  // A task may hold such words for the agent to correct or to translate.
  if (!ORDER.test(order) || PROMISE.test(order)) return false;
  const reply = simple(ownWords(text).trim());
  return (LONE_PROMISE.test(reply) || (ADMISSION.test(reply) && PROMISE.test(reply))) && !hangsOnUser(reply);
}
