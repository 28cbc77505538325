import type { SearchHit } from './channels.ts';
import { messagesOf } from './index-entry.ts';
import type { Conversation } from './records.ts';

const HITS_MAX = 50;
const SNIPPET_BEFORE = 30;
const SNIPPET_AFTER = 40;

function snippetOf(text: string, start: number, end: number): string {
  return text
    .slice(Math.max(0, start - SNIPPET_BEFORE), end + SNIPPET_AFTER)
    .replace(/\s+/g, ' ')
    .trim();
}

/**
 * Finds a text in the messages of all chats. `pause` is asked before every message; the search waits when it gives
 * something to wait for.
 */
export async function searchChats(
  chats: Conversation[],
  query: string,
  pause: () => Promise<void> | undefined,
): Promise<SearchHit[]> {
  const wanted = String(query ?? '')
    .trim()
    .toLowerCase();
  if (!wanted) return [];
  const hits: SearchHit[] = [];
  for (const chat of chats) {
    let count = 0;
    let snippet = '';
    for (const message of messagesOf(chat)) {
      const paused = pause();
      if (paused) await paused;
      const text = message.content || message.text;
      if (message._system || typeof text !== 'string') continue;
      const at = text.toLowerCase().indexOf(wanted);
      if (at >= 0 && count++ === 0) snippet = snippetOf(text, at, at + wanted.length);
    }
    if (count > 0) hits.push({ id: chat.id, title: chat.title || 'Chat', folder: chat.folder || null, snippet, count });
  }
  return hits.sort((a, b) => b.count - a.count).slice(0, HITS_MAX);
}
