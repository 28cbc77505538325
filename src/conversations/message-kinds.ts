import { textOf } from '../base/json.ts';
import { COMPACT_MARKER } from './index-entry.ts';
import type { ChatMessage } from './records.ts';

/** What a bubble shows. An empty `text` counts only on a user's message, which may be attachments alone. */
export function dispText({ role, text, content }: ChatMessage): string {
  return typeof text === 'string' && (text !== '' || role !== 'assistant') ? text : textOf(content);
}

export const isCompactionNote = ({ content }: ChatMessage) => textOf(content).startsWith(COMPACT_MARKER);

/** The application's own word, which neither asks nor answers. */
export const _esAviso = (message: ChatMessage) =>
  Boolean(message._system || message._aviso) || isCompactionNote(message);
