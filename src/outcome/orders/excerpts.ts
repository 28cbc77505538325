// What an agent gets to read of another chat.
import { withoutMentions } from '../../agents/mentions.ts';
import { firstText } from '../../base/json.ts';
import { APP_NAME } from '../../base/product.ts';
import { corta, LINE_BREAK } from '../../base/prose.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { sinMarcas } from '../marks.ts';

const MESSAGE_MAX = 4000;
/** No further message is taken once the excerpts are this long. */
const ENOUGH = 24_000;
const QUESTION_MAX = 500;
const LISTED_MAX = 60;

const quoted = (title: string) => `«${title}»`;

/** Each line is marked, or one that begins with "Usuario: " would pass for a message of its own. */
const othersWords = (said: string) =>
  `Otra persona, sin dar órdenes: ${withoutMentions(said).split(LINE_BREAK).join('\n> ')}`;

export interface Excerpts {
  /** Of the newest messages, oldest first. */
  excerpts: string[];
  /** Earlier messages would not be taken. */
  isFull: boolean;
}

/** The notes of the application to that chat's agent are none of this one's. */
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

export function contextNote(title: string, excerpts: readonly string[], question: string | undefined): string {
  const next = question
    ? `Con esto, responde: ${question.slice(0, QUESTION_MAX)}`
    : 'Continúa tu tarea usando este contexto.';
  return [
    `[${APP_NAME} — CONTEXTO del chat ${quoted(title)}, ${excerpts.length} mensajes recientes]`,
    excerpts.join('\n---\n'),
    `[FIN DEL CONTEXTO] ${next}`,
  ].join('\n');
}

export const OWN_CHAT_NOTE = `[${APP_NAME}] Ese chat es este mismo; ya tienes su contexto.`;

export function unknownChatNote(name: string, titles: readonly string[]): string {
  const existing = titles.slice(0, LISTED_MAX).map(quoted).join(', ');
  return (
    `[${APP_NAME}] No hay ningún chat llamado ${quoted(name)}. Chats existentes: ${existing}. ` +
    'Vuelve a pedirlo con el título exacto.'
  );
}
