// One query in one container: its count, its marks and its current match, kept true while the content changes.
import type { Cancel } from '../../../base/clock.ts';
import { type ChatPanel, goTo, holdPlace, unfold } from '../../../conversations/page/index.ts';
import { NO_MATCHES, patternOf } from '../../find-text.ts';
import { outside } from '../outside.ts';
import { clearFindHighlights, isSearched, markMatches, type Piece, totalOf } from './marks.ts';
import { atOnce, inSlices, isStored, type Work } from './slices.ts';
import { type Counts, surveyChat, surveyText } from './survey.ts';

/** The most marks at once: the layout of more would stop the page. Others are made when a step nears them. */
const MARKS_MAX = 2000;
/** How long the typing must rest before another part of the chat is drawn: first letters match nearly everywhere. */
const TYPING_RESTS_MS = 100;
/** Changes of the content within these ms make one new count. */
const CHANGES_MS = 100;
/** A count that takes longer says so. */
const SLOW_MS = 400;
/** How many parts are drawn for one match, at most: a message may show fewer matches than were expected. */
const DRAWN_MOST = 3;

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

/** A match by what holds it, which outlasts changes around it; by its number, once that holder is gone. */
interface Place {
  number: number;
  holder?: Piece['holder'];
  nth: number;
}

const pieceAt = (pieces: Piece[], number: number) => pieces.findLast(({ first }) => first <= number);

function placeOf(pieces: Piece[], number: number): Place {
  const holder = pieceAt(pieces, number)?.holder;
  return { number, holder, nth: number - (pieces.find((piece) => piece.holder === holder)?.first ?? 0) };
}

function numberAt(pieces: Piece[], { number, holder, nth }: Place): number {
  const piece = pieces.find((each) => each.holder === holder);
  return Math.min(piece ? piece.first + nth : number, totalOf(pieces) - 1);
}

const wrap = (number: number, total: number) => ((number % total) + total) % total;

/** Marks every match of a text that is drawn whole, in one go. */
export function highlightFind(container: Element | null | undefined, query: string): HTMLElement[] {
  clearFindHighlights(container);
  if (!container || !query) return [];
  const pattern = patternOf(query);
  const pieces = atOnce(surveyText(container, pattern));
  return markMatches(container, pieces, pattern, 0, totalOf(pieces));
}

/** Counts and marks the matches of a query until the search is ended. `tell` gets the counter's text. */
export function startSearch(
  container: HTMLElement,
  panel: ChatPanel | undefined,
  query: string,
  tell: (counter: string) => void,
): Search {
  const pattern = patternOf(query);
  const changes = new MutationObserver(noteChanges);
  const startedAt = outside.clock.monotonic();
  const counts: Counts = new Map();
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
    const drawn = pieces.filter(({ node }) => node);
    const nearest = Math.min(number - MARKS_MAX / 2, totalOf(drawn) - MARKS_MAX);
    firstMarked = Math.max(drawn[0]?.first ?? 0, nearest);
    unnoticed(() => {
      findState.hits = markMatches(container, drawn, pattern, firstMarked, firstMarked + MARKS_MAX);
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

  const survey = () => (panel ? surveyChat(panel, pattern, counts) : surveyText(container, pattern));

  /** Draws the part of the chat that holds the match which is to be current. */
  function* drawCurrent(chat: ChatPanel): Work {
    for (let times = 0; times < DRAWN_MOST && totalOf(pieces) > 0; times++) {
      place = placeOf(pieces, wrap(numberAt(pieces, place) + (owedSteps ?? 0), totalOf(pieces)));
      owedSteps = 0;
      if (pieceAt(pieces, place.number)?.node) return;
      const rest = startedAt + TYPING_RESTS_MS - outside.clock.monotonic();
      if (rest > 0) yield rest;
      unnoticed(() => goTo(chat, place.holder));
      pieces = atOnce(survey());
    }
  }

  function* count(): Work {
    // Folded messages would pass for hidden text.
    if (panel) unfold(panel);
    unmark();
    changes.takeRecords();
    cancelRecount?.();
    cancelRecount = undefined;
    pieces = yield* survey();
    if (panel && owedSteps !== undefined) yield* drawCurrent(panel);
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
    outside.clock.after(SLOW_MS, () => isCounting && !isEnded && tell(SEARCHING));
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
