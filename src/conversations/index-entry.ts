import { isRecord } from '../base/json.ts';
import type { ChatMessage, Conversation, ConversationIndexEntry } from './records.ts';

export const COMPACT_MARKER = '⟦COMPACT_NOTE⟧';

const ERROR_MARK = '⚠';
const ERROR_MAX = 120;

const AS_STORED = ['title', 'folder', 'model'] as const;

const WHEN_SET = [
  'sharedClone',
  'runningTask',
  'pendingContinue',
  'userStopped',
  'waitingForUser',
  'planLargo',
  // The page sends these back with every save: without them, a restart would hand a stuck agent a fresh budget.
  'stuckRestarts',
  'stuckJudged',
  'stuckTold',
] as const;

const WHEN_FILLED = ['pendingActs', 'pendingDirs', 'lastModels'] as const;

/** The file may have been edited by hand, so neither the list nor its elements are taken on trust. */
export function messagesOf(chat: Conversation): ChatMessage[] {
  return Array.isArray(chat.messages) ? chat.messages.filter((message) => isRecord(message)) : [];
}

function newestAnswer(chat: Conversation, fits: (message: ChatMessage) => unknown): ChatMessage | undefined {
  if (!Array.isArray(chat.messages)) return undefined;
  return chat.messages.findLast((message) => message?.role === 'assistant' && fits(message));
}

/** Empty for an answer that is no error. */
export function errorIn(content: string): string {
  const text = content.trim();
  return text.startsWith(ERROR_MARK) ? text.slice(ERROR_MARK.length).trimStart().slice(0, ERROR_MAX) : '';
}

function lastErrorOf(chat: Conversation): string {
  if (chat.lastError !== undefined) return chat.lastError ?? '';
  const answer = newestAnswer(
    chat,
    ({ _system, content }) => !_system && typeof content === 'string' && !content.startsWith(COMPACT_MARKER),
  );
  return errorIn(answer?.content ?? '');
}

export function lightConv(chat: Conversation): ConversationIndexEntry {
  const carried = [
    ...AS_STORED.filter((key) => chat[key] !== undefined),
    ...WHEN_SET.filter((key) => chat[key]),
    ...WHEN_FILLED.filter((key) => Array.isArray(chat[key]) && chat[key].length > 0),
  ];
  const lastSummary =
    chat.lastSummary || (newestAnswer(chat, ({ appSummary }) => appSummary)?.appSummary ?? chat.lastSummary);
  return {
    id: chat.id,
    ...Object.fromEntries(carried.map((key) => [key, chat[key]])),
    titleCustom: chat.titleCustom === true,
    updatedAt: chat.updatedAt || 0,
    ...(lastSummary !== undefined && { lastSummary }),
    lastError: lastErrorOf(chat),
    state: chat.state || '',
  };
}
