// What of a chat travels to whoever shares it.
import type { Clock } from '../../base/clock.ts';
import { timedId } from '../../base/ids.ts';
import { numberOf, recordsOf, textOf } from '../../base/json.ts';
import { MiB } from '../../base/sizes.ts';
import type { Attachment } from '../../chat/records.ts';
import { _esAviso, hasBubble, isEnding } from '../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { contentWith } from '../../turns/attachment-note.ts';
import type { SharedMessage } from '../records.ts';
import type { HidePaths } from './local-paths.ts';
import { slices } from './slices.ts';

export const SHARE_MAX_MSGS = 1200;
/** The most that travels, in characters of the list's JSON text. */
export const SHARE_MAX_BYTES = 1.5 * MiB;

export const ATTACHED = '\n[archivos adjuntos en el equipo del otro usuario]';

/**
 * How a note on a message's files begins, as earlier versions wrote it, or for other files than those that the message
 * still names.
 */
const OLD_NOTE = '\\[(?:El usuario ha adjuntado|The user attached|Archivos adjuntos — ábrelos:)';
const HAS_OLD_NOTE = new RegExp(OLD_NOTE);
const OLD_NOTES = new RegExp(`(?<!\\n)\\n*${OLD_NOTE}[^\\n]*(?:\\n- [^\\n]*)*`, 'g');

/** Whether the user or an agent said it, here or elsewhere. The application's notes speak of its own computer alone. */
const isSaid = (message: ChatMessage) =>
  hasBubble(message) && (message._shared || !(_esAviso(message) || isEnding(message)));

/** The messages that may travel, oldest first. */
export const newestSaid = (history: readonly ChatMessage[]) => history.filter(isSaid).slice(-SHARE_MAX_MSGS);

/** Names a message. The name is written into it, and so stored with the chat. */
function _midOf(message: ChatMessage, clock: Clock): void {
  message._mid = timedId(clock, 'm', 6);
}

/** Gives those that may travel a name on both sides. False when all had theirs. */
export function nameMessages(history: readonly ChatMessage[], clock: Clock): boolean {
  const nameless = newestSaid(history).filter(({ _mid }) => !_mid);
  for (const message of nameless) _midOf(message, clock);
  return nameless.length > 0;
}

function withoutFiles({ content, attachments }: ChatMessage): string {
  const whole = textOf(content);
  const files = recordsOf(attachments) as unknown as Attachment[];
  const note = contentWith('', files);
  if (note && whole.endsWith(note)) return whole.slice(0, -note.length).trimEnd() + ATTACHED;
  return HAS_OLD_NOTE.test(whole) ? whole.replace(OLD_NOTES, ATTACHED) : whole;
}

/**
 * Gives messages back the names that they have on both sides. A file from before, put back by the user or by another
 * computer, lacks them, and this side's own words would come in again as somebody else's. False when nothing was
 * missing.
 */
export function regainNames(
  history: readonly ChatMessage[],
  theirs: readonly SharedMessage[],
  hide: HidePaths,
): boolean {
  const known = new Set(history.map(({ _mid }) => _mid));
  const unknown = theirs.filter(({ _mid }) => !known.has(_mid));
  const nameless = unknown.length > 0 ? history.filter((message) => !message._mid && isSaid(message)) : [];
  // From the end, for the oldest of a long chat have never travelled.
  for (const message of nameless.toReversed()) {
    const time = numberOf(message.ts);
    let words: string | undefined;
    const at = unknown.findLastIndex(({ role, ts, content, text }) => {
      if (role !== message.role || ts !== time) return false;
      words ??= hide(textOf(message.text) || withoutFiles(message));
      return (text || content) === words;
    });
    if (at >= 0) message._mid = unknown.splice(at, 1)[0]?._mid;
  }
  return nameless.some(({ _mid }) => _mid);
}

interface Travelling {
  message: SharedMessage;
  /** The texts that it was made of. */
  content: unknown;
  text: unknown;
  size: number;
}

/** The newest that keep to the limit; the oldest go a quarter at a time. */
function thatFit(all: Travelling[]): Travelling[] {
  const length = (list: Travelling[]) => list.reduce((sum, { size }) => sum + size + 1, 1);
  let list = all;
  while (list.length > 1 && length(list) > SHARE_MAX_BYTES) list = list.slice(Math.ceil(list.length / 4));
  return list;
}

/** Answers what of a history travels. Each message is prepared once, and a long history in slices. */
export function createShareable(hide: HidePaths, clock: Clock) {
  const prepared = new WeakMap<ChatMessage, Travelling>();

  function prepare(source: ChatMessage): Travelling {
    const { _mid = '', role, content, text, ts } = source;
    const known = prepared.get(source);
    // Messages change in place.
    if (known?.message._mid === _mid && known.content === content && known.text === text) return known;
    const message: SharedMessage = {
      _mid,
      role,
      content: hide(withoutFiles(source)),
      ...(textOf(text) && { text: hide(textOf(text)) }),
      ts: numberOf(ts),
    };
    const travelling = { message, content, text, size: JSON.stringify(message).length };
    prepared.set(source, travelling);
    return travelling;
  }

  async function _shareableAll(history: readonly ChatMessage[]): Promise<Travelling[]> {
    const slice = slices(clock);
    const list: Travelling[] = [];
    for (const message of newestSaid(history)) {
      // Said since the others got their names. Under none, it would arrive twice.
      if (!message._mid) continue;
      list.push(prepare(message));
      await slice();
    }
    return list;
  }

  return async function shareableMsgs(history: readonly ChatMessage[]): Promise<SharedMessage[]> {
    return thatFit(await _shareableAll(history)).map(({ message }) => message);
  };
}
