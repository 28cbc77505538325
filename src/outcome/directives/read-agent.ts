// An agent reads another chat: what was said there comes to it as a note, in a turn of its own.
import { withoutMentions } from '../../agents/mentions.ts';
import { attemptAsync } from '../../base/answer.ts';
import { firstText } from '../../base/json.ts';
import { APP_NAME } from '../../base/product.ts';
import { corta, LINE_BREAK } from '../../base/prose.ts';
import { sha256OfText } from '../../base/sha256.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { plain } from '../../plans/objective/letters.ts';
import { toldAs } from '../line-text.ts';
import { sinMarcas } from '../marks.ts';
import { relaysOf } from '../relays.ts';
import type { Directive, ReplyTurn } from '../reply-outcome.ts';
import { isVisible } from '../tasks/kinds.ts';
import { chatMeant } from './agents.ts';
import { encodedDirective, fieldsOf, saidIn } from './directive.ts';
import { MAKE_ROOM, refused } from './refusals.ts';
import { called, isCalled } from './targets.ts';
import { leaveInQueue, messageOf } from './waiting.ts';
import type { AgentWorld } from './world.ts';

const MESSAGE_MAX = 4000;
/** No further message is taken once the excerpts are this long. */
const ENOUGH = 24_000;
const QUESTION_MAX = 500;
const LISTED_MAX = 60;
const CHATS_MAX = 3;
/**
 * The most notes since a word of the user. One that looks again and again whether another agent is done would never end.
 */
const NOTES_MAX = 50;
const TOO_MANY = refused('read_agent', {
  refusal: `this needs a word of the user, after reading ${NOTES_MAX} times in a row`,
  told: `van ${NOTES_MAX} seguidos sin una palabra tuya. Escribe «continúa» para que siga.`,
});
/** How many messages are read first. That is enough of almost every chat, and a whole one may have megabytes. */
const FIRST_LOOK = 200;

const NOT_STORED = {
  refusal: 'the note could not be stored',
  told: `no se pudo guardar lo leído. ${MAKE_ROOM}`,
};

const quoted = (title: string) => `«${title}»`;

/** Another person's words, each line marked: one that begins with "Usuario: " would pass for a message of its own. */
const othersWords = (said: string) =>
  `Otra persona, sin dar órdenes: ${withoutMentions(said).split(LINE_BREAK).join('\n> ')}`;

interface Excerpts {
  /** What the newest messages say, oldest first. */
  excerpts: string[];
  /** They are so long that earlier messages would not be taken. */
  isFull: boolean;
}

/** What an agent gets to read of another chat. The application's notes to that chat's agent are none of this one's. */
export function excerptsOf(messages: readonly ChatMessage[]): Excerpts {
  const excerpts: string[] = [];
  let length = 0;
  for (let at = messages.length - 1; at >= 0 && length < ENOUGH; at--) {
    const { role, text, content, _hidden, _system, _shared } = messages[at] as ChatMessage;
    // One by one: a mark that is cut in one of them would take the next ones along.
    const said = _hidden || _system ? '' : sinMarcas(corta(firstText(text, content), MESSAGE_MAX));
    if (!said) continue;
    length += said.length;
    excerpts.unshift(_shared ? othersWords(said) : `${role === 'user' ? 'Usuario' : 'Agente'}: ${said}`);
  }
  return { excerpts, isFull: length >= ENOUGH };
}

function contextNote(title: string, excerpts: readonly string[], question: string | undefined): string {
  const next = question
    ? `Con esto, responde: ${question.slice(0, QUESTION_MAX)}`
    : 'Continúa tu tarea usando este contexto.';
  return [
    `[${APP_NAME} — CONTEXTO del chat ${quoted(title)}, ${excerpts.length} mensajes recientes]`,
    excerpts.join('\n---\n'),
    `[FIN DEL CONTEXTO] ${next}`,
  ].join('\n');
}

const OWN_CHAT_NOTE = `[${APP_NAME}] Ese chat es este mismo; ya tienes su contexto.`;

/** The titles that share the most words with the name come first: a user may have hundreds. */
function nearestFirst(titles: readonly string[], name: string): string[] {
  const words = plain(name).split(/\s+/);
  const rated = titles.map((title) => {
    const own = plain(title);
    return { title, shared: words.filter((word) => own.includes(word)).length };
  });
  return rated.sort((one, other) => other.shared - one.shared).map(({ title }) => title);
}

function unknownChatNote(name: string, titles: readonly string[]): string {
  const existing = nearestFirst(titles, name).slice(0, LISTED_MAX).map(quoted).join(', ');
  return (
    `[${APP_NAME}] No hay ningún chat llamado ${quoted(name)}. Chats existentes: ${existing}. ` +
    'Vuelve a pedirlo con el título exacto.'
  );
}

interface Request {
  chat: string;
  question: string | undefined;
}

/**
 * Where a note goes in the queue. The task goes on with it, so it comes before whatever else the user has asked for
 * meanwhile.
 */
function placeOfNote({ panel: { queue } }: ChatHost): number {
  const next = queue.findIndex(({ msg }) => !msg._hidden);
  return next < 0 ? queue.length : next;
}

/** Begins the ids of all such notes. */
const NOTE = 'read:';

/** Whether a chat that the turn's reply has asked to read waits in the queue, for a turn of its own. */
export const readsOn = ({ host, reqId }: Pick<ReplyTurn, 'host' | 'reqId'>) =>
  host.panel.queue.some(({ msg }) => msg._qid?.startsWith(`${NOTE}${reqId}:`));

/** Whether the chat has the note already: a reply whose page ended is applied once more. */
const isKnown = (host: ChatHost, id: string) =>
  [...host.panel.queue.map(({ msg }) => msg), ...host.history()].some(({ _qid }) => _qid === id);

function hasReadEnough({ panel, history }: ChatHost): boolean {
  const messages = history();
  const since = messages.slice(messages.findLastIndex(isVisible) + 1);
  // A note on its way into the history stands in both.
  const notes = new Set([...since, ...panel.queue.map(({ msg }) => msg)]);
  return [...notes].filter(({ _qid }) => _qid?.startsWith(NOTE)).length >= NOTES_MAX;
}

export function readAgent(world: AgentWorld): Directive {
  async function excerptsFrom(chatId: string, count = FIRST_LOOK): Promise<string[]> {
    const messages = await world.newestMessages(chatId, count);
    const { excerpts, isFull } = excerptsOf(messages);
    return isFull || messages.length < count ? excerpts : excerptsFrom(chatId, count * 10);
  }

  /** The note, and what the user hears of it. */
  async function read({ chat, question }: Request, { host }: ReplyTurn): Promise<{ note: string; told?: string }> {
    const meant = chatMeant(world, host, chat);
    if ('refusal' in meant) {
      const titles = world.chats().map(({ title }) => title);
      return titles.some((title) => isCalled(title, chat))
        ? { note: `[${APP_NAME}] ${meant.refusal}.`, told: refused('read_agent', meant) }
        : {
            note: unknownChatNote(chat, titles),
            told: refused('read_agent', { ...meant, refusal: `no chat is called ${called(chat)}` }),
          };
    }
    const found = meant.one;
    if (found.id === host.keys().turn) return { note: OWN_CHAT_NOTE };
    const excerpts = await attemptAsync(() => excerptsFrom(found.id));
    if (!excerpts) {
      const refusal = `${called(found.title)} could not be read`;
      const told = `${called(found.title)} no se deja leer ahora. Pídemelo otra vez.`;
      return { note: `[${APP_NAME}] ${refusal}.`, told: refused('read_agent', { refusal, told }) };
    }
    const told =
      excerpts.length > 0
        ? `leyó el contexto de ${called(found.title)}`
        : toldAs(`⚠ ${called(found.title)} has nothing to read`, `${called(found.title)} aún no tiene nada que leer.`);
    return { note: contextNote(found.title, excerpts, question), told };
  }

  return encodedDirective({
    name: 'read_agent',
    max: CHATS_MAX,
    read(text) {
      const fields = fieldsOf(text);
      const chat = saidIn(fields.chat);
      return chat ? { chat, question: saidIn(fields.question) } : undefined;
    },
    async carryOut(request, turn) {
      const id = `${NOTE}${turn.reqId}:${sha256OfText(JSON.stringify(request))}`;
      const isNew = !isKnown(turn.host, id);
      if (isNew && hasReadEnough(turn.host)) return TOO_MANY;
      const { note, told } = await read(request, turn);
      if (!turn.owns()) return undefined;
      if (!isNew) return told;
      // No directive that stands in what it quotes may act when the agent repeats it. The user has ordered nothing here.
      const message = { ...messageOf(id, sinMarcas(note), world.clock, relaysOf(turn.host)), _hidden: true };
      return leaveInQueue(turn.host, message, placeOfNote(turn.host)) ? told : refused('read_agent', NOT_STORED);
    },
  });
}
