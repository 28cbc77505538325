// The loop agent's messages in page storage. A report comes after each pass, for weeks, so only the last ones stay.
import { parseJson, parseJsonList, recordsOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { OwnMessages } from '../../conversations/record/own-chat.ts';
import { storedOf } from '../../conversations/record/sent.ts';
import { setAside } from '../../conversations/record/stored-queues.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const KEY = 'loopChatHistory';
const REPORTS_KEPT = 200;

/** Whether a message is a report. Another notice, such as the one that names an earlier part of the chat, has an id. */
const isReport = ({ role, _aviso, _qid }: ChatMessage) => role === 'assistant' && _aviso === true && !_qid;

function withoutOldReports(history: ChatMessage[]): ChatMessage[] {
  const old = new Set(history.filter(isReport).slice(0, -REPORTS_KEPT));
  return old.size > 0 ? history.filter((message) => !old.has(message)) : history;
}

export function openLoopMessages(storage: KeyValueStorage): OwnMessages {
  let text = readStored(storage, KEY) ?? '[]';
  const messages = () => recordsOf(parseJson(text)) as unknown as ChatMessage[];
  if (!parseJsonList(text)) setAside(storage, KEY);
  return {
    stored: messages(),
    save(history) {
      const next = JSON.stringify(storedOf(withoutOldReports(history)));
      if (!writeStored(storage, KEY, next)) return false;
      text = next;
      return true;
    },
    readBack: () => (readStored(storage, KEY) === text ? messages() : undefined),
    length: () => text.length,
  };
}

/** Takes old messages out of a chat at rest, in place. Answers what it no longer holds. */
export function forgetOld(history: ChatMessage[]): ChatMessage[] {
  const kept = new Set(withoutOldReports(history));
  const forgotten = history.filter((message) => !kept.has(message));
  if (forgotten.length > 0) history.splice(0, history.length, ...kept);
  return forgotten;
}
