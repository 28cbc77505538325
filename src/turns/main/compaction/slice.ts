import { type Spoken, serializedLength, sizeOf } from '../../transcript.ts';

/** How many characters of the newest messages always stay word for word. */
const TAIL_CHARS = 40_000;
/** How many new characters are worth a call. */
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
  const slice: Spoken[] = [];
  // One measure for both questions: a slice that stopped growing and was then found too short would never be folded.
  const isWorthACall = () => serializedLength(slice) >= MIN_NEW;
  let total = 0;
  for (const message of messages.slice(summarizedCount, tailStart(messages))) {
    total += sizeOf(message);
    if (total > MAX_CHUNK && isWorthACall()) break;
    slice.push(message);
  }
  return isWorthACall() ? slice : [];
}
