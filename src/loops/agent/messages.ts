// The loop agent's messages in page storage. A report comes after each pass, for weeks, so only the last ones stay, and
// those that a turn still needs.
import { parseJson, parseJsonList, recordsOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { OwnMessages } from '../../conversations/record/own-chat.ts';
import { storedOf, withoutSystemNotes } from '../../conversations/record/sent.ts';
import { setAside } from '../../conversations/record/stored-queues.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const KEY = 'loopChatHistory';
const KEPT = 200;

const isReport = ({ role, _aviso }: ChatMessage) => role === 'assistant' && _aviso === true;

const isPending = ({ role, _taskPending }: ChatMessage) => role === 'user' && _taskPending === true;

/**
 * The last messages, and from the first one that is still needed all that was said. Reports count apart: some loops send
 * hundreds in a day, and the user's own words would be gone by the evening.
 */
function loopChatSavedMessages(
  history: readonly ChatMessage[],
  required: readonly (ChatMessage | undefined)[],
): ChatMessage[] {
  const messages = withoutSystemNotes(history);
  const said = messages.filter((message) => !isReport(message));
  const needed = said.findIndex((message) => isPending(message) || required.includes(message));
  const recent = Math.max(0, said.length - KEPT);
  const start = needed < 0 ? recent : Math.min(needed, recent);
  const kept = new Set([...said.slice(start), ...messages.filter(isReport).slice(-KEPT)]);
  return messages.filter((message) => kept.has(message));
}

const tasksOf = ({ busy, _finalizing, _turnTaskUsers }: LiveChat) =>
  (busy || _finalizing ? _turnTaskUsers : undefined) ?? [];

export function openLoopMessages(storage: KeyValueStorage, panel: LiveChat): OwnMessages {
  let text = readStored(storage, KEY) ?? '[]';
  const messages = () => recordsOf(parseJson(text)) as unknown as ChatMessage[];
  if (!parseJsonList(text)) setAside(storage, KEY);
  return {
    stored: messages(),
    save(history, required) {
      const next = JSON.stringify(storedOf(loopChatSavedMessages(history, [...tasksOf(panel), ...required])));
      if (!writeStored(storage, KEY, next)) return false;
      text = next;
      return true;
    },
    readBack: () => (readStored(storage, KEY) === text ? messages() : undefined),
  };
}

/** In place, for a chat at rest. Answers what it no longer holds. */
export function forgetOld(history: ChatMessage[]): ChatMessage[] {
  const kept = new Set(loopChatSavedMessages(history, []));
  const start = history.findIndex((message) => kept.has(message));
  const isKept = (message: ChatMessage, at: number) => kept.has(message) || (message._system && at > start);
  const forgotten = history.filter((message, at) => !isKept(message, at));
  if (forgotten.length > 0) history.splice(0, history.length, ...history.filter(isKept));
  return forgotten;
}
