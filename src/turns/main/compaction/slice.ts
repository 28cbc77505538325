import { type Spoken, serializedLength, sizeOf } from '../../transcript.ts';

/** Of the newest messages, which always stay word for word. */
const TAIL_CHARS = 40_000;
/** Less is not worth a call. */
const MIN_NEW = 24_000;
const MAX_CHUNK = 80_000;

function tailStart(messages: readonly Spoken[]): number {
  let total = 0;
  for (let at = messages.length - 1; at >= 0; at--) {
    total += sizeOf(messages[at]);
    if (total > TAIL_CHARS) return at;
  }
  return messages.length;
}

/** The messages to fold into a summary that covers the first `summarizedCount`. None while they are too few. */
export function nextSlice(messages: readonly Spoken[], summarizedCount: number): Spoken[] {
  const tail = tailStart(messages);
  let end = summarizedCount;
  for (let total = 0; end < tail; end++) {
    const grown = total + sizeOf(messages[end]);
    if (total >= MIN_NEW && grown > MAX_CHUNK) break;
    total = grown;
  }
  const slice = messages.slice(summarizedCount, end);
  return serializedLength(slice) < MIN_NEW ? [] : slice;
}
