// One query in one container: its count, its marks and its current match, kept true while the content changes.
import type { Cancel } from '../../../base/clock.ts';
import { type ChatPanel, holdPlace, unfold } from '../../../conversations/page/index.ts';
import { NO_MATCHES, patternOf } from '../../find-text.ts';
import { outside } from '../outside.ts';
import { clearFindHighlights, isSearched, markMatches, type Piece, totalOf } from './marks.ts';
import { drawBackTo, earliestUndrawn, inSlices, isStored, survey, type Work } from './slices.ts';

/** The layout of more marks would stop the page. Further matches are counted, and marked when a step nears them. */
const MARKS_MAX = 2000;
/** A word's first letters match nearly everywhere, so earlier messages are drawn only once the typing rests. */
const TYPING_RESTS_MS = 200;
/** Changes of the content within these ms make one new count. */
const CHANGES_MS = 100;

const SEARCHING = 'Buscando…';
const ONLY_UNSEEN = 'En texto oculto';

export const findState = {
  /** Null while the find bar is closed. */
  container: null as HTMLElement | null,
  /** The marks, in document order. */
  hits: [] as HTMLElement[],
  /** The current one among `hits`, or -1. */
  idx: -1,
};

export interface Search {
  step(by: number): void;
  /** Takes the marks away. */
  end(): void;
}

/** A match by the element that holds it, which outlasts changes around it; by its number, once that element is gone. */
interface Place {
  number: number;
  parent?: Element;
  nth: number;
}

function placeOf(pieces: Piece[], number: number): Place {
  const parent = pieces.findLast(({ first }) => first <= number)?.parent;
  return { number, parent, nth: number - (pieces.find((piece) => piece.parent === parent)?.first ?? 0) };
}

function numberAt(pieces: Piece[], { number, parent, nth }: Place): number {
  const piece = pieces.find((each) => each.parent === parent);
  return Math.min(piece ? piece.first + nth : number, totalOf(pieces) - 1);
}

const wrap = (number: number, total: number) => ((number % total) + total) % total;

/** `tell` gets the counter's text. */
export function startSearch(
  container: HTMLElement,
  panel: ChatPanel | undefined,
  query: string,
  tell: (counter: string) => void,
): Search {
  const pattern = patternOf(query);
  const changes = new MutationObserver(noteChanges);
  let pieces: Piece[] = [];
  let place: Place = { number: 0, nth: 0 };
  let firstMarked = 0;
  /** Steps that wait for the count under way. With any number, also 0, the match is then brought into view. */
  let owedSteps: number | undefined = 0;
  let isCounting = false;
  let isEnded = false;
  /** Set from a change of the content until the count that follows it. */
  let cancelRecount: Cancel | undefined;

  function noteChanges(records: MutationRecord[]): void {
    if (!cancelRecount && records.some(({ target }) => isSearched(target))) recountSoon();
  }

  function unnoticed(change: () => void): void {
    noteChanges(changes.takeRecords());
    change();
    changes.takeRecords();
  }

  function unmark(): void {
    unnoticed(() => clearFindHighlights(container));
    Object.assign(findState, { hits: [], idx: -1 });
  }

  function markAround(number: number): void {
    firstMarked = Math.max(0, Math.min(number - MARKS_MAX / 2, totalOf(pieces) - MARKS_MAX));
    unnoticed(() => {
      findState.hits = markMatches(container, pieces, pattern, firstMarked, firstMarked + MARKS_MAX);
    });
  }

  function makeCurrent(number: number, intoView: boolean): void {
    findState.hits[findState.idx]?.classList.remove('current');
    const mark = findState.hits[number - firstMarked];
    findState.idx = mark ? number - firstMarked : -1;
    place = placeOf(pieces, number);
    tell(`${number + 1}/${totalOf(pieces)}`);
    mark?.classList.add('current');
    if (!mark || !intoView) return;
    mark.scrollIntoView({ block: 'center', inline: 'nearest', behavior: 'instant' });
    if (panel) holdPlace(panel);
  }

  /** Answers whether there were any. What is drawn already shows its marks meanwhile. */
  function* drawEarlierMatches(chat: ChatPanel): Work<boolean> {
    const earliest = yield* earliestUndrawn(chat, pattern);
    if (earliest === undefined) return false;
    tell(SEARCHING);
    unmark();
    pieces = yield* survey(container, pattern);
    markAround(totalOf(pieces));
    yield TYPING_RESTS_MS;
    yield* drawBackTo(chat, earliest);
    return true;
  }

  function* count(): Work {
    // Folded messages would pass for hidden text.
    if (panel) unfold(panel);
    // A chat that is drawn anew meanwhile is back at its last messages.
    while (panel && (yield* drawEarlierMatches(panel)));
    unmark();
    changes.takeRecords();
    cancelRecount?.();
    cancelRecount = undefined;
    pieces = yield* survey(container, pattern);
    const total = totalOf(pieces);
    if (total === 0) {
      tell(panel && (yield* isStored(panel, pattern)) ? ONLY_UNSEEN : NO_MATCHES);
    } else {
      const number = wrap(numberAt(pieces, place) + (owedSteps ?? 0), total);
      const isBeingEdited = container.isContentEditable && container.contains(document.activeElement);
      if (owedSteps !== undefined || !isBeingEdited) markAround(number);
      makeCurrent(number, owedSteps !== undefined);
    }
    owedSteps = undefined;
    isCounting = false;
    if (cancelRecount) recountSoon();
  }

  function recountSoon(): void {
    cancelRecount?.();
    cancelRecount = outside.clock.after(CHANGES_MS, () => isCounting || recount());
  }

  function recount(): void {
    isCounting = true;
    void inSlices(count(), () => !isEnded);
  }

  changes.observe(container, { subtree: true, childList: true, characterData: true });
  // The browser would copy a mark, or its colours, into what is typed at it.
  if (container.isContentEditable) container.addEventListener('beforeinput', unmark);
  recount();

  return {
    step(by) {
      noteChanges(changes.takeRecords());
      const number = wrap(place.number + by, totalOf(pieces));
      if (!isCounting && !cancelRecount && findState.hits[number - firstMarked]) {
        makeCurrent(number, true);
        return;
      }
      owedSteps = (owedSteps ?? 0) + by;
      if (!isCounting) recount();
    },
    end() {
      isEnded = true;
      unmark();
      cancelRecount?.();
      changes.disconnect();
      container.removeEventListener('beforeinput', unmark);
    },
  };
}
