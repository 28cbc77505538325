// Whether a stored message holds what a find looks for.
import { textOf } from '../base/json.ts';
import type { ChatMessage } from './records.ts';

const anyHolds = (texts: unknown[], pattern: RegExp) => texts.some((text) => textOf(text).search(pattern) >= 0);

/**
 * Whether a message holds the text, also where no bubble shows it, as the search of all chats finds it: a link's
 * target, the cut end of a huge text.
 */
export const storesMatch = (message: ChatMessage, pattern: RegExp) =>
  !message._system && anyHolds([message.content, message.text], pattern);
