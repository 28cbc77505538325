// Both sides keep a history of their own, and each adds below it what the other one has said since.
import type { ChatMessage } from '../../conversations/records.ts';
import type { SharedMessage } from '../records.ts';
import { newestSaid } from './messages.ts';

/** The message's name on both sides. */
const _msgKey = ({ _mid, _qid }: ChatMessage) => _mid || _qid;

/** What they have and this side lacks, in their order. */
export function newsIn(theirs: readonly SharedMessage[], history: readonly ChatMessage[]): SharedMessage[] {
  const seen = new Set(history.map(_msgKey));
  return theirs.filter(({ _mid }) => !seen.has(_mid));
}

export const takenIn = ({ _mid, role, content, text, ts }: SharedMessage, now: number): ChatMessage => ({
  _mid,
  role,
  content,
  ...(text && { text }),
  ts: ts || now,
  _shared: true,
});

/**
 * Whether they lack something that was said on this side. What others said is for those to send: each side cuts a long
 * chat at another place, and two would send theirs to each other for ever.
 */
export function hasNewsFor(theirs: readonly SharedMessage[], history: readonly ChatMessage[]): boolean {
  const known = new Set(theirs.map(({ _mid }) => _mid));
  return newestSaid(history).some(({ _mid, _shared }) => !_shared && !(_mid && known.has(_mid)));
}

/** Whether they lack something of what really travels. The oldest messages of the history may be too much. */
export function bringsNews(
  messages: readonly SharedMessage[],
  theirs: readonly SharedMessage[],
  history: readonly ChatMessage[],
): boolean {
  const known = new Set([...theirs, ...history.filter(({ _shared }) => _shared)].map(({ _mid }) => _mid));
  return messages.some(({ _mid }) => !known.has(_mid));
}
