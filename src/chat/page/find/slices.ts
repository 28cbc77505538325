// Long work of a search, cut so that keys and frames get through.
import { pause } from '../../../base/clock.ts';
import { mayShowMatch, storesMatch } from '../../../conversations/message-matches.ts';
import { type ChatPanel, drawEarlierSlice } from '../../../conversations/page/index.ts';
import { outside } from '../outside.ts';
import { collect, type Piece } from './marks.ts';
import { textNodesOf } from './text-nodes.ts';

const SLICE_MS = 8;

/** Work that yields wherever it can be interrupted. A number asks for a rest of that many ms. */
export type Work<Result = void> = Generator<number | undefined, Result>;

/** The first slice runs at once, so short work is done on return. */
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

/** The container must hold no marks. */
export function* survey(container: Element, pattern: RegExp): Work<Piece[]> {
  const pieces: Piece[] = [];
  for (const node of textNodesOf(container)) {
    collect(pieces, node, pattern);
    yield;
  }
  return pieces;
}

/** The place of the earliest message that is not drawn yet and may show a match. */
export function* earliestUndrawn(panel: ChatPanel, pattern: RegExp): Work<number | undefined> {
  for (const [at, message] of (panel._allMsgs ?? []).slice(0, panel._renderStart ?? 0).entries()) {
    if (mayShowMatch(message, pattern)) return at;
    yield;
  }
  return undefined;
}

export function* drawBackTo(panel: ChatPanel, at: number): Work {
  while ((panel._renderStart ?? 0) > at) {
    drawEarlierSlice(panel);
    yield;
  }
}

export function* isStored(panel: ChatPanel, pattern: RegExp): Work<boolean> {
  for (const message of panel === outside.manager.panel ? outside.manager.history : panel.history) {
    if (storesMatch(message, pattern)) return true;
    yield;
  }
  return false;
}
