// Whether a stored message holds what a find looks for.
import { recordsOf, textOf } from '../base/json.ts';
import { capForRender } from '../chat/drawn-text.ts';
import { dispText } from './message-kinds.ts';
import type { ChatMessage } from './records.ts';

const anyHolds = (texts: unknown[], pattern: RegExp) => texts.some((text) => textOf(text).search(pattern) >= 0);

/** Whether drawing the message can bring a match to light. It errs towards yes: markup counts as text. */
export function mayShowMatch(message: ChatMessage, pattern: RegExp): boolean {
  if (message._system || message._hidden) return false;
  const { runTask, appSummary, appActions, attachments, kbCardSnap } = message;
  const lines = [runTask, appSummary, appActions].flat();
  const files = recordsOf(attachments).map(({ name }) => name);
  const card = typeof kbCardSnap === 'string' ? [kbCardSnap] : [kbCardSnap?.title, kbCardSnap?.content];
  return anyHolds([capForRender(dispText(message)), ...lines, ...files, ...card], pattern);
}

/** Also where no bubble shows it, as the search of all chats does: a link's target, the cut end of a huge text. */
export const storesMatch = (message: ChatMessage, pattern: RegExp) =>
  !message._system && anyHolds([message.content, message.text], pattern);
