// A reply without words may answer all the same: by its summary, by what its directives did, or with a sign where nothing
// was ordered. Whoever takes it for none has the work done again.
import { phrase, WORD_END, WORD_START } from '../../../base/prose.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { TurnCompletion } from '../../../outcome/completion.ts';
import { claimsOf } from '../../../outcome/counting/claims.ts';
import { directiveNames } from '../../../outcome/directive-names.ts';
import { mayBeDone } from '../../../outcome/directives/outcomes.ts';
import { readsOn } from '../../../outcome/directives/read-agent.ts';
import { hasFailed, isUnconfirmed } from '../../../outcome/line-text.ts';
import { summariesIn } from '../../../outcome/lines/summary.ts';
import type { ReplyTurn } from '../../../outcome/reply-outcome.ts';
import { mayHaveActed } from '../../../outcome/terminal.ts';
import type { ProgressReport } from '../../../plans/records.ts';
import { hasRealContent } from './reply-text.ts';
import { turnsOfTasks } from './task-turns.ts';

const DONE = 'Hecho.';
const PARTLY_DONE = 'Hecho solo en parte.';
const HANDED_ON = 'Encargo enviado.';
const READS_ON = 'Lo miro y sigo.';

/** What the chat says for each directive: "Hecho." to "fix the login" would be untrue where only a card was added. */
const SAID: Record<string, string> = {
  kanban_add: 'Apuntado en el tablero.',
  send_to_agent: HANDED_ON,
  new_agent: HANDED_ON,
  inject: HANDED_ON,
  route: HANDED_ON,
  rename_chat: 'Chat renombrado.',
  vault_set: 'Credencial guardada.',
  rule_add: 'Regla añadida.',
  loop_create: 'Bucle creado.',
  sleep_when_idle: 'El equipo dormirá cuando no quede trabajo.',
};

/** The reply with its summary as its words, where it has no others. */
export function withSummary(text: string): string {
  return hasRealContent(text) ? text : [...new Set(summariesIn(text)), text].join('\n');
}

/** Whether what is told of a directive rules out that it had an effect. */
export const hadNoEffect = (told: string) => hasFailed(told) && !mayBeDone(told) && !isUnconfirmed(told);

/** Whether a reply that says nothing, or a try before it, may have done something for its tasks. */
export function mayHaveDone({ host, answer }: Pick<ReplyTurn, 'host' | 'answer'>, told: readonly string[]): boolean {
  const hasEffect = (one: readonly string[] = []) => one.some((action) => !hadNoEffect(action));
  const hasDone = (message: ChatMessage) => Boolean(message.toolActions?.length) || hasEffect(message.appActions);
  return mayHaveActed(answer) || hasEffect(told) || turnsOfTasks(host).some(hasDone);
}

function reportInWords({ hechos, total, titulo = '', nota = '' }: ProgressReport): string[] {
  if (Number.isNaN(hechos + total)) return [];
  return [`${titulo.trim() || 'Hecho'}: ${hechos} de ${total}.`, nota.trim()].filter(Boolean);
}

/**
 * What the chat says for a reply that has no words: what it reports, or that its directives were carried out. Nothing for
 * one that answers nothing.
 */
export function wordsInstead(
  turn: ReplyTurn,
  { doneIds, states }: TurnCompletion,
  told: readonly string[],
): string | undefined {
  if (readsOn(turn)) return READS_ON;
  const { text } = turn.answer;
  // Nobody has done any work by only calling it done.
  const hasWorked = mayHaveDone(turn, told);
  const report = [...claimsOf(text).reports.values()].flatMap(reportInWords);
  if (hasWorked && report.length > 0) return report.join(' ');

  const closes = hasWorked && states.some(({ card, complete }) => complete && doneIds.includes(card.id));
  const outcomes = [...told, ...(turn.outcomes?.values() ?? [])];
  if (!closes && !outcomes.some((one) => one !== undefined && !hasFailed(one))) return undefined;
  if (outcomes.some((one) => one === undefined || hasFailed(one))) return PARTLY_DONE;
  const names = [...directiveNames(text)].filter((name) => closes || name !== 'kanban_done');
  return [...new Set(names.map((name) => SAID[name] ?? DONE))].join(' ') || undefined;
}

const THANKS_MAX = 100;

/** Whoever says one of these orders nothing by it. */
const COURTESY = [
  'gracias(?: de nuevo| otra vez)?|(?:te lo|se) agradece|te lo agradezco|de nada|amable|eres (?:el|la) mejor',
  'vale|ok|oki|okay|okey|de acuerdo|entendido|recibido|eso es todo|nada m[aá]s|bien(?: hecho)?|me (?:gusta|encanta)',
  'perfecto|genial|estupendo|excelente|fant[aá]stico|incre[ií]ble|impresionante|fenomenal|guay|mola|bonito|crack|bravo',
  'buen (?:trabajo|d[ií]a|finde|fin de semana)|buen[oa]s(?: d[ií]as| tardes| noches)?|hola|saludos?|adi[oó]s',
  'hasta (?:luego|ma[nñ]ana|pronto)|thanks|thank you|thx|cheers|appreciated|got it|well done|lgtm|(?:I )?love it',
  'perfect|great|good|nice|cool|awesome|amazing|excellent|brilliant|hello|hi|hey|bye|see you(?: tomorrow)?',
  'ja(?:ja)+j?|(?:ha)+h?|lol|wow',
].join('|');
/** Words that go with them. Alone they may answer a question, such as "work" to "home or work?". */
const BESIDE = [
  'much(?:as|o|[ií]simas)|mil|muy|qu[eé]|todo(?= )|est[aá]|(?:ha )?qued(?:[oó]|ado)|eres(?: un)?|as[ií]',
  'por (?:todo|(?:la|tu) ayuda|ahora|hoy)|no(?=,? (?:gracias|thank|eso es|nada))|so|very|many|much|a lot|all(?= )',
  "(?:this|that|it)(?:['’]s| is)|looks?|job|work|have a|morning|afternoon|evening|night|weekend",
].join('|');
const GAP = '[^\\p{L}\\p{N}?]*';

/** Finds words that order nothing. Some of them agree to a question, and then their message says whom it answers. */
const THANKS = phrase(
  `^(?:(?=[^]*${WORD_START}(?:${COURTESY})${WORD_END})(?:${GAP}(?:${COURTESY}|${BESIDE})${WORD_END})+)?${GAP}$`,
);

function ordersNothing({ text, content, attachments, kbCard, _respondeA }: ChatMessage): boolean {
  const said = text || content;
  return !(attachments?.length || kbCard || _respondeA) && said.length <= THANKS_MAX && THANKS.test(said);
}

/** Whether the reply is a sign, such as "👍", to words that order nothing. */
export function isSignEnough(shown: string, { host }: Pick<ReplyTurn, 'host'>): boolean {
  const { _turnTaskUsers: tasks = [] } = host.panel;
  return /\p{S}/u.test(shown) && tasks.length > 0 && tasks.every(ordersNothing);
}
