import { textOf } from '../../base/json.ts';
import { isAnswer } from '../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../conversations/records.ts';

/** Each begins a word. */
const DONE = /(?<![A-Za-z0-9_])(?:hech[oa]|terminad|complet|finaliz|list[oa]|done|finished)/i;

/** The agent's last word says that it has finished. An error note never does. */
export function _dijoHecho(history: readonly ChatMessage[]): boolean {
  const content = textOf(history.findLast(isAnswer)?.content);
  return !content.trimStart().startsWith('⚠') && DONE.test(content);
}
