// Where everything that scrolls stands. The user's own place comes first: whatever comes above it, what he has in view
// stays where it was. Whoever is at an end goes on following it.
import { SCROLLED_TO_END } from '../protocol/scrolled.ts';
import type { ElementRecord } from '../records.ts';
import { driftOf, type InView, lookInto } from './in-view.ts';

const AT_END = 4;
/** So far apart, in px, may be what is meant to be one place: heights are rounded. */
const ROUNDING = 2;
/** By this part, what has come above may be higher or lower at the server, which has other fonts. */
const OTHER_FONTS = 0.05;

interface Place {
  /** Where the element was left, by the view or by the user. */
  top: number;
  left: number;
  isAtEnd: boolean;
  /** Where the server has it: it told that last, or the user has gone there since. */
  told: { top: number; left: number };
  /** True while the user's last move is on its way to the server, which may still tell an older place. */
  isHeld: boolean;
  /** True from the user's move until the server has told the next place, which is its answer. */
  isAsking: boolean;
}

/** A move of the user's, on its way to the server. */
export interface Move {
  scrollTop: number;
  scrollLeft: number;
  /** Ends the wait: the server has the move. */
  release(): void;
}

interface Told {
  element: Element;
  /** Where the server has it. */
  top: number;
  left: number;
  isAtEnd: boolean;
}

/** What a new state has done to an element. */
interface Change extends Told {
  end: number;
  /** How far what was in view has moved away from where it was. */
  drift: number;
  /** How much has come above that. */
  above: number;
}

const START = { top: 0, left: 0 };

const endOf = ({ scrollHeight, clientHeight }: Element) => scrollHeight - clientHeight;

/** Whether the server has moved by no more than what has come above, and so has the same in view. */
const hasStayed = (moved: number, above: number) =>
  Math.abs(moved - above) <= Math.max(ROUNDING, Math.abs(above) * OTHER_FONTS);

/**
 * Whether the server is where the user went. By then more may have come above, and there may be less to scroll through
 * than here.
 */
function isAnswer({ top, isAtEnd, above }: Change, { told }: Place): boolean {
  const moved = top - told.top;
  return hasStayed(moved, above) || (moved < 0 ? isAtEnd || moved > -ROUNDING : moved < above);
}

export function createScrolling() {
  const places = new WeakMap<Element, Place>();
  /** The places in the last state. */
  let told: Told[] = [];
  /** Elements that the user has just moved, and of which the browser has not told it yet. */
  let moving = new Set<Element>();
  /** What the user has in view, and how far he has scrolled to it. */
  const seen = new Map<Element, { inView: InView; top: number }>();

  function isWhereItWas(element: Element): boolean {
    const place = places.get(element);
    return place !== undefined && place.top === element.scrollTop && place.left === element.scrollLeft;
  }

  function put(element: Element, top: number, left: number): void {
    if (element.scrollTop !== top || element.scrollLeft !== left) {
      element.scrollTo({ top, left, behavior: 'instant' });
    }
  }

  /**
   * Notes where an element is. What the browser itself moves, because the content has shrunk, is no move of the user's.
   */
  function note(element: Element): void {
    const place = places.get(element);
    if (place) Object.assign(place, { top: element.scrollTop, left: element.scrollLeft });
  }

  function followEnd(element: Element): void {
    if (!places.get(element)?.isAtEnd) return;
    put(element, endOf(element), element.scrollLeft);
    note(element);
  }

  function changeOf(news: Told): Change {
    const { element } = news;
    const { inView, top } = seen.get(element) ?? { top: element.scrollTop };
    const drift = inView ? driftOf(element, inView) : 0;
    return { ...news, end: endOf(element), drift, above: element.scrollTop + drift - top };
  }

  /** Brings back what was in view. */
  function keep({ element, drift }: Change): void {
    if (Math.abs(drift) >= 1) element.scrollBy({ top: drift, behavior: 'instant' });
  }

  /** Follows the page: it has kept its place, or gone elsewhere by itself. */
  function follow(change: Change, before: Place['told']): void {
    const { element, top, left, above } = change;
    const moved = top - before.top;
    if (hasStayed(moved, above)) keep(change);
    else if (moved !== 0) put(element, top, element.scrollLeft);
    if (before.left !== left) put(element, element.scrollTop, left);
  }

  function settle(change: Change): void {
    const { element, top, left, end } = change;
    const place = places.get(element) ?? { ...START, isAtEnd: false, told: START, isHeld: false, isAsking: false };
    places.set(element, place);
    const { told: before, isHeld } = place;
    const isUsers = isHeld || (place.isAsking && (place.isAtEnd || isAnswer(change, place)));
    // The page may have got new text a moment ago, and be about to follow it.
    if (!isUsers) place.isAtEnd = change.isAtEnd || (place.isAtEnd && top >= before.top);
    if (!isHeld) Object.assign(place, { told: { top, left }, isAsking: false });
    if (place.isAtEnd) put(element, end, isHeld ? element.scrollLeft : left);
    else if (isUsers) keep(change);
    else follow(change, before);
    // The server may have taken the user's place for one in what has come above. It hears of this one like of any move.
    const isAstray = isUsers && !place.isAtEnd && Math.abs(element.scrollTop - top) > ROUNDING;
    if (!isAstray) note(element);
  }

  return {
    /** Notes what the user is moving, and what he has in view, before anything changes. */
    begin(): void {
      moving = new Set(told.map(({ element }) => element).filter((element) => !isWhereItWas(element)));
      seen.clear();
      for (const { element } of told) {
        if (places.get(element)?.isAtEnd && !moving.has(element)) continue;
        seen.set(element, { inView: lookInto(element), top: element.scrollTop });
      }
      told = [];
    },

    tell(element: Element, { scrollTop, scrollLeft }: ElementRecord['props']): void {
      if (scrollTop === undefined) return;
      const [top, left] = [Number(scrollTop), Number(scrollLeft ?? 0)];
      told.push({ element, top: top % SCROLLED_TO_END, left, isAtEnd: top >= SCROLLED_TO_END });
    },

    /**
     * Scrolls everything to its place. Comes once the whole tree stands: what is not in the page cannot scroll. All is
     * measured before anything moves.
     */
    finish(): void {
      for (const change of told.map(changeOf)) {
        if (moving.has(change.element)) keep(change);
        else settle(change);
      }
    },

    /** Follows the end of what a picture stands in: it has arrived, and that has grown. */
    grow(inner: Element): void {
      for (let element = inner.parentElement; element; element = element.parentElement) followEnd(element);
    },

    /** Follows every end: the window has another size. */
    resize(): void {
      for (const { element } of told) followEnd(element);
    },

    /** The move that the user has made. Nothing when it was the view that has moved the element. */
    byUser(element: Element): Move | undefined {
      if (isWhereItWas(element)) return undefined;
      const { scrollTop: top, scrollLeft: left } = element;
      const end = endOf(element);
      const isAtEnd = end > 0 && top >= end - AT_END;
      const place: Place = { top, left, isAtEnd, told: { top, left }, isHeld: true, isAsking: true };
      places.set(element, place);
      return {
        scrollTop: isAtEnd ? SCROLLED_TO_END : top,
        scrollLeft: left,
        release() {
          place.isHeld = false;
        },
      };
    },
  };
}

export type Scrolling = ReturnType<typeof createScrolling>;
