// What an error at the end of a chat says about going on from it.
import { textOf } from '../../../base/json.ts';
import { _esAviso } from '../../../conversations/message-kinds.ts';
import type { ChatMessage } from '../../../conversations/records.ts';

const HAS_ACTED =
  /already ran real actions|in case real actions already ran|ya ejecut[oó] acciones reales|por si ya se ejecutaron acciones reales/i;
/** Words of a limit, which the chat waits for. */
const LIMIT = /token limit|usage limit|límite de (?:tokens|uso)|resets?\sin|se restablece/i;
const INTERRUPTION =
  /got stuck|no activity|exited \d|try again|connect|socket|network|interrup|se detuvo|se quedó|atascad/i;

const isError = ({ role, content }: ChatMessage) => role === 'assistant' && textOf(content).trimStart().startsWith('⚠');

/** Whether the task may have acted, so that nothing repeats it by itself. */
const isUnsafe = ({ _unsafe, content }: ChatMessage) => Boolean(_unsafe) || HAS_ACTED.test(textOf(content));

const lastSaid = (history: readonly ChatMessage[], before = history.length) =>
  history.findLastIndex((message, at) => at < before && !_esAviso(message) && !message._shared);

/** The place of an error that is nothing but the mark of a page that ended in mid-turn; else -1. */
export function restartErrorAt(history: readonly ChatMessage[]): number {
  const at = lastSaid(history);
  const error = history[at];
  if (!error || !isError(error) || isUnsafe(error) || error._lasting) return -1;
  // Its cards were given up since, and wait for their user.
  if (error.appRk) return -1;
  const isCut = INTERRUPTION.test(error.content) && !LIMIT.test(error.content);
  const task = history[lastSaid(history, at)];
  const isOwed = task?.role === 'user' && !task._taskRetired && !task._taskStopped;
  return isCut && isOwed ? at : -1;
}

/** The place of the last error of a task, however often it was tried. "unsafe": one of the tries may have acted. */
export function resumableErrorAt(history: readonly ChatMessage[]): number | 'unsafe' | undefined {
  const last = lastSaid(history);
  let at = last;
  for (let error = history[at]; error && isError(error); error = history[at]) {
    if (isUnsafe(error)) return 'unsafe';
    at = lastSaid(history, at);
  }
  return at !== last && history[at]?.role === 'user' ? last : undefined;
}
