// "Adelante" and its like, right after a reply that asks, are a yes to that question. They never take up an older task.
import { textOf } from '../../base/json.ts';
import { phrase, WORD_END, wholeWords } from '../../base/prose.ts';
import { errorIn } from '../../conversations/index-entry.ts';
import { hasBubble, isAnswer } from '../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { sentencesOf, unquotedWords } from '../own-words.ts';
import { writtenText } from '../wait-answers.ts';
import { esSoloSigue, isVisible, taskKey, tasksOfTurn } from './kinds.ts';

type History = readonly ChatMessage[];

const YES = phrase(
  `^¡?(?:(?:${[
    's[ií]|vale|ok|okay|okey|(?:claro|por supuesto)(?: que s[ií])?|de acuerdo|perfecto|genial|(?:muy )?bien|correcto|exacto',
    'venga|vamos|va|dale|hazlo|adelante|procede|sigue|contin[uú]a|puedes (?:seguir|continuar)|por favor|porfa',
    'yes|yep|yup|yeah|sure|of course|absolutely|perfect|great|sounds good|do it|please(?: do)?',
    "continue|proceed|keep going|carry on|(?:let['’]s )?go(?: on| ahead| for it)?",
    'con (?:el resto|l[oa]s dem[aá]s)|with the (?:rest|others)|[👍👌]\\p{EMod}?',
  ].join('|')})${WORD_END}[,.;!¡…\\s]*)+(?:(?:gracias|thanks|thank you)[.!]?)?$`,
);

/** How much of a reply's end is read: a list of choices may follow the question. */
const END = 1500;
/** Finds a question, but not the "?" of an address or of a title. */
const QUESTION = /\?(?![\w&=%»])/;
/**
 * Finds an offer, by what the agent could do or by what it waits for. One too many only has it hear "continue" as a word
 * on its reply; one too few starts an old task.
 */
const OFFER = wholeWords(
  [
    "I['’](?:ll|d|m ready)|(?:I|we) c(?:an|ould)(?! not|['’])|happy to|next steps?|(?:siguientes?|pr[oó]ximos?) pasos?",
    '(?<!no )(?:puedo|podemos|podr[ií]a(?:mos)?|har[ií]a|empiezo)|(?:cuando|en cuanto) (?:me|quieras)',
    'si (?:(?:lo )?(?:quieres|prefieres|deseas|ves)|te|est[aá]s? (?:bien|de acuerdo))|a la espera|visto bueno',
    'propongo|sugiero|recomiendo|I (?:propose|suggest|recommend)|plan(?=[*:]|$| (?:es|ser[ií]a|is|would be))',
    'confirmes|apruebes|autorices|digas|des|luz verde|si no (?:hay|tienes|ves) (?:ning[uú]na? )?(?:objeci|inconv|pega|problema)\\p{L}*',
    'espero (?:tus?|instrucciones)|until you',
    '(?:esperando|pendiente de|awaiting|waiting for|pending) (?:(?:tu|your|la|the) )?(?:confirm|aprob|approv)\\p{L}+',
    // What is still to be done is what the user wants next.
    '(?:voy|sigo|contin[uú]o) (?:a|con)|I will|a[uú]n no|todav[ií]a|yet|lo siguiente (?:es|ser[ií]a)',
    '(?:falta|queda)n? (?:(?:por|pendiente) )?\\p{L}+[aei]r(?:l[oa]s?)?|next up|(?<!\\p{L} )(?:siguiente|next|pendientes?)(?=:)',
    '(?:list[oa]s?|preparad[oa]s?) para (?:publicar|enviar|subir|desplegar|lanzar|fusionar)(?:l[oa]s?)?',
    'ready to (?:publish|send|push|deploy|ship|launch|merge)',
    'd[ií]me(?:lo)?|dame|av[ií]same|conf[ií]rma(?:me|lo|melo)?|(?:me|t[uú]) (?:dices|dir[aá]s|decides)',
    'tu (?:(?:confirma|aproba|autoriza)ci[oó]n|permiso|respuesta|se[nñ]al|ok)',
    "if you(?:['’]d| would)? (?:like|want|prefer)|whenever you|when you(?:['’]re| are)(?: ready)?(?=[.!])|let me know|tell me",
    'give me|say the word|(?:please|just) (?:say|confirm)|your (?:go-ahead|confirmation|permission|approval|call|ok)',
    '(?:responde|escribe|di|reply|type|say)(?: con| with)? «?(?:s[ií]|ok|adelante|yes|go)',
    // What stood in quotation marks is left out.
    '(?:responde|di|reply|say)(?=  )',
  ].join('|'),
);

/** Finds a polite ending, which asks nothing that a yes could answer. */
const COURTESY = wholeWords(
  [
    'algo m[aá]s(?=\\?| en (?:lo )?que)|en qu[eé] m[aá]s|qu[eé] m[aá]s (?:necesitas|quieres|puedo)|cualquier (?:otra )?(?:cosa|duda)',
    'si (?:(?:necesitas|tienes|hay|ves) )?(?:algo|alg[uú]na?|dudas?|cualquier)',
    "(?:anything|what|how) else|if (?:you(?:['’]d)? (?:need|have|like|want|see|hit|run into) )?(?:any\\p{L}*|some\\p{L}*)",
  ].join('|'),
);
/** "¿Algo más, o la publico?" is more than polite, and so is "si ves algo raro, dímelo; si no, la publico". */
const CHOICE = wholeWords('o|or|antes|before|si no|if not|otherwise');

const asksIn = (sentence: string) =>
  (QUESTION.test(sentence) || OFFER.test(sentence)) && (!COURTESY.test(sentence) || CHOICE.test(sentence));

/** Whether the user has read the message as an answer of this chat's agent. */
export const isReply = (message: ChatMessage) => isAnswer(message) && hasBubble(message);

/** Whether the reply ends by asking its user something, or by offering to go on. */
function asks({ content, waitingForUser, _unsafe }: ChatMessage): boolean {
  if (waitingForUser) return true;
  if (_unsafe || errorIn(textOf(content))) return false;
  return sentencesOf(unquotedWords(content).trimEnd().slice(-END)).some(asksIn);
}

/** Whether the message says yes to a reply, and not to a task that waits. It is a task itself once what asked is done. */
export const isYes = ({ _respondeA, _waitReplyApplied }: ChatMessage) => Boolean(_respondeA && !_waitReplyApplied);

/**
 * Whether the user had read a word of the agent when he wrote a message, which may have waited in the queue. A phone
 * shows only what was sent to it.
 */
export function hadRead({ _tg, ts = Number.POSITIVE_INFINITY }: ChatMessage, word: ChatMessage): boolean {
  const [from, until] = _tg ? (word._tgSeen?.[_tg] ?? []) : [word.ts ?? 0];
  return from !== undefined && from <= ts && (until === undefined || ts <= until);
}

/** The last reply that the user had read when he wrote a message. That may be on its way into the history. */
export function replyBefore(message: ChatMessage, history: History): ChatMessage | undefined {
  const at = history.indexOf(message);
  return history.findLast((reply, place) => (at < 0 || place < at) && isReply(reply) && hadRead(message, reply));
}

/** Whether the message follows a reply that asks. */
export function followsQuestion(message: ChatMessage, history: History): boolean {
  const reply = replyBefore(message, history);
  return reply !== undefined && asks(reply);
}

/**
 * Whether the message says again the yes whose turn has ended here, with its task still open. After a stop that takes
 * the same word or "continue": "vale" may only mean that the user has seen it stop.
 */
function isSaidAgain(said: ChatMessage, replyAt: number, history: History): boolean {
  const worked = tasksOfTurn(history, replyAt);
  // The yes was a task itself, or the word that had one go on.
  const word = history.findLast((message, place) => place < replyAt && isVisible(message));
  if (![...worked, ...(word ? [word] : [])].some(isYes)) return false;
  const isSame = esSoloSigue(said) || writtenText(said).trim() === writtenText(word).trim();
  return worked.some(({ _taskPending, _taskStopped }) => _taskPending && (!_taskStopped || isSame));
}

/**
 * Notes on a yes that no turn has taken yet what it answers: whatever looks for the tasks of its turn goes by that.
 */
export function tieYes(history: History): void {
  const at = history.findLastIndex(isVisible);
  const said = history[at];
  if (!said || said._respondeA || said._duenos || said._reviewCounts || said._taskPending === false) return;
  if (said._aside === false) return;
  if (!esSoloSigue(said) && !YES.test(writtenText(said).trim())) return;
  const reply = replyBefore(said, history);
  if (!reply) return;
  const replyAt = history.indexOf(reply);
  // What was written elsewhere since has nothing to do with what a phone shows.
  const isOfSameTalk = ({ _tg }: ChatMessage) => !said._tg || _tg === said._tg;
  const since = history.slice(replyAt + 1, at).filter((message) => isVisible(message) && isOfSameTalk(message));
  // The user may write before a stop has ended its turn. Only a "continue" takes up what he has stopped.
  if (since.some(({ _taskStopped }) => _taskStopped)) return;
  if (!asks(reply) && !isSaidAgain(said, replyAt, history)) return;
  said._respondeA = [...tasksOfTurn(history, replyAt), ...since].flatMap((task) => taskKey(task) ?? []);
}
