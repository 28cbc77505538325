// What a session saw of its chat, and what it has missed since.
import { claveMsg, type History, huellaMsg, type SentMessage, sha256hex } from './fingerprints.ts';
import { firmaVisible, histSha, positionsWithFirma } from './history-digests.ts';

/** The history that a saved session answered, and its answer. */
export interface SeenHistory {
  /** `histSha` and `firmaVisible` of the whole history. */
  sig: string;
  firmaVis: string;
  /** `claveMsg` and `huellaMsg` of its last message. */
  ancla: string;
  anclaH: string;
  /** The digest of the run's text, until the page reports that of the reply as it stored it. */
  replyHash: string;
  /** The request whose report is awaited. */
  awaitingReply?: string;
}

/** The page's report of the reply that it stored. Nothing in it is trusted. */
export interface StoredReply {
  convId: string;
  sha: string;
  reqId: string;
}

export function seenHistory(messages: History, reply: string, reqId: string | undefined): SeenHistory {
  const last = messages.at(-1);
  return {
    sig: histSha(messages),
    firmaVis: firmaVisible(messages),
    ancla: claveMsg(last),
    anclaH: huellaMsg(last),
    replyHash: sha256hex(reply),
    awaitingReply: reqId,
  };
}

/**
 * Sets the digest of the stored reply. Only the turn that armed an entry may do so, and only once, so a late report
 * never spoils a newer one.
 */
export function confirmReply(entry: SeenHistory | undefined, { sha, reqId }: StoredReply): boolean {
  if (!entry?.awaitingReply || entry.awaitingReply !== reqId) return false;
  if (typeof sha !== 'string' || !/^[0-9a-f]{64}$/.test(sha)) return false;
  entry.replyHash = sha;
  delete entry.awaitingReply;
  return true;
}

/**
 * The first place where the anchor may stand. Only the session's own reply may be seen after it, so it cannot stand
 * before the last reply but one.
 */
function earliestAnchor(messages: History): number {
  const replyBefore = (end: number) =>
    messages.findLastIndex((message, at) => at < end && message?.role === 'assistant' && !message._hidden);
  return Math.max(0, replyBefore(replyBefore(messages.length)));
}

/** Where the last message that the session saw stands now; undefined also when two qualify. */
function anchorOf(seen: Partial<SeenHistory>, messages: History): number | undefined {
  const anchors = positionsWithFirma(messages, seen.firmaVis, earliestAnchor(messages)).filter(
    (at) => claveMsg(messages[at]) === seen.ancla && huellaMsg(messages[at]) === seen.anclaH,
  );
  return anchors.length === 1 ? anchors[0] : undefined;
}

/**
 * The messages to send to a saved session, when nothing but hidden notes of the application has changed since it ran.
 * Null means that the whole prompt must be sent.
 */
export function deltaTolerante<Message extends SentMessage>(
  entry: Partial<SeenHistory> | undefined,
  messages: readonly (Message | null | undefined)[],
): Message[] | null {
  if (!entry?.ancla || !entry.firmaVis || !Array.isArray(messages) || messages.at(-1)?.role !== 'user') return null;
  const anchor = anchorOf(entry, messages);
  if (anchor === undefined) return null;

  const delta: Message[] = [];
  let replyMayCome = true;
  for (const message of messages.slice(anchor + 1)) {
    if (message?.role === 'user') {
      replyMayCome = false;
    } else if (message?.role !== 'assistant') {
      return null;
    } else if (replyMayCome && sha256hex(message.content) === entry.replyHash) {
      replyMayCome = false;
      continue;
    } else if (!message._hidden) {
      return null;
    }
    delta.push(message);
  }
  return delta.length > 0 ? delta : null;
}
