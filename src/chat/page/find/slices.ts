// Long work of a search, cut so that keys and frames get through.
import { pause } from '../../../base/clock.ts';
import { storesMatch } from '../../../conversations/message-matches.ts';
import { type ChatPanel, hostOf } from '../../../conversations/page/index.ts';
import { outside } from '../outside.ts';

const SLICE_MS = 8;

/** Work that yields wherever it can be interrupted. A number asks for a rest of that many ms. */
export type Work<Result = void> = Generator<number | undefined, Result>;

/** Does work in short slices for as long as it is wanted. The first runs at once, so short work is done on return. */
export async function inSlices(work: Work, isWanted: () => boolean): Promise<void> {
  const { clock } = outside;
  let since = clock.monotonic();
  for (const rest of work) {
    if (rest === undefined && clock.monotonic() - since < SLICE_MS) continue;
    await pause(clock, rest ?? 0);
    if (!isWanted()) return;
    since = clock.monotonic();
  }
}

/** Does work without a break, where half of it must not be seen. */
export function atOnce<Result>(work: Work<Result>): Result {
  let step = work.next();
  while (!step.done) step = work.next();
  return step.value;
}

export function* isStored(panel: ChatPanel, pattern: RegExp): Work<boolean> {
  for (const message of hostOf(panel).history()) {
    if (storesMatch(message, pattern)) return true;
    yield;
  }
  return false;
}
