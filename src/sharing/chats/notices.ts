// What a shared chat itself tells its user: who reads it, and which of his own words went along.
import type { Clock } from '../../base/clock.ts';
import { sha256OfText } from '../../base/sha256.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { isSameAddress } from '../addresses.ts';
import { inOneSentence, listOf, othersOf } from '../members.ts';
import { readTitle } from '../received.ts';
import type { ChatShareRecord } from '../records.ts';
import { NOTHING_ALONG, wordsAlong } from './owner-context.ts';

const HAS_COME = 'ha entrado en este chat compartido: lee todo lo que hay en él, también lo anterior.';
const HAVE_COME = 'han entrado en este chat compartido: leen todo lo que hay en él, también lo anterior.';

const WENT_ALONG = 'Con este chat compartido se enviaron también';
const WHAT_NOW =
  'Los demás las conservan, y lo que cambies ya no les llega. En «↔ compartido» puedes quitárselas, o hacer que les ' +
  'lleguen los cambios.';

/** Who shares the chat now, and did not when the service was last read. */
export function newcomersIn({ members, account }: ChatShareRecord, now: readonly string[]): string[] {
  if (members.length === 0) return [];
  return now.filter((address) => ![...members, account].some((known) => isSameAddress(known, address)));
}

const noticeOf = (content: string, clock: Clock): ChatMessage => ({
  role: 'assistant',
  content,
  ts: clock.now(),
  _aviso: true,
});

/** Tells whoever receives a chat that more people than its sender read it. */
export function noticeOfOthers(record: ChatShareRecord, clock: Clock): ChatMessage[] {
  const others = othersOf(record).map(readTitle);
  return others.length > 1 ? [noticeOf(`Este chat lo comparten contigo: ${listOf(others)}.`, clock)] : [];
}

/**
 * What the notices of a chat have told. Another computer of this user, or a pass that was cut short, may have written
 * them. A member's message counts for nothing, or it could take a notice's name and let somebody in unseen.
 */
const toldIn = (history: readonly ChatMessage[]) =>
  new Set(history.flatMap(({ _mid, _aviso }) => (_aviso && _mid ? _mid.split('-') : [])));

const keyOf = ({ shareId }: ChatShareRecord, subject: string) =>
  `n${sha256OfText(`${shareId} ${subject.toLowerCase()}`).slice(0, 16)}`;

/** Tells who has come, all in one notice: whoever lets many in does not fill the chat with them. */
export function noticeOfNewcomers(
  record: ChatShareRecord,
  history: readonly ChatMessage[],
  clock: Clock,
): ChatMessage[] {
  if (!record.newcomers) return [];
  const told = toldIn(history);
  const untold = new Map(record.newcomers.map((address) => [keyOf(record, address), readTitle(address)]));
  for (const key of told) untold.delete(key);
  if (untold.size === 0) return [];
  const text = `${listOf([...untold.values()])} ${untold.size === 1 ? HAS_COME : HAVE_COME}`;
  return [{ _mid: [...untold.keys()].join('-'), ...noticeOf(text, clock) }];
}

/** Tells the owner once what an earlier version has sent along without asking him. */
export function noticeOfWords(record: ChatShareRecord, history: readonly ChatMessage[], clock: Clock): ChatMessage[] {
  const { owner, goesAlong, ctxHash, held = NOTHING_ALONG } = record;
  const words = wordsAlong(held);
  const _mid = keyOf(record, 'words');
  if (!owner || goesAlong || !ctxHash || words.length === 0 || toldIn(history).has(_mid)) return [];
  return [{ _mid, ...noticeOf(`${WENT_ALONG} ${inOneSentence(words)}. ${WHAT_NOW}`, clock) }];
}
