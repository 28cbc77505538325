// Where everything that scrolls stands. The user's own place comes first, and whoever is at an end goes on following it.
import { SCROLLED_TO_END } from '../protocol/scrolled.ts';
import type { ElementRecord } from '../records.ts';

const AT_END = 4;

interface Place {
  /** Where the element was left, by the view or by the user. */
  top: number;
  left: number;
  isAtEnd: boolean;
  /** What the server told last, until the user has scrolled: the next it tells is its answer to that. */
  told?: { top: number; left: number };
  /** True while the user's last move is on its way to the server, which may still tell an older place. */
  isHeld: boolean;
}

/** A move of the user's, on its way to the server. */
export interface Move {
  scrollTop: number;
  scrollLeft: number;
  /** Ends the wait: the server has the move. */
  release(): void;
}

const AT_START = { top: 0, left: 0, isAtEnd: false, isHeld: false };

const endOf = ({ scrollHeight, clientHeight }: Element) => scrollHeight - clientHeight;

export function createScrolling() {
  const places = new WeakMap<Element, Place>();
  /** The places in the last state. */
  let told: { element: Element; top: number; left: number }[] = [];
  /** Elements that the user has just moved, and of which the browser has not told it yet. */
  let moving = new Set<Element>();

  function isWhereItWas(element: Element): boolean {
    const place = places.get(element);
    return place !== undefined && place.top === element.scrollTop && place.left === element.scrollLeft;
  }

  function put(element: Element, top: number, left: number): void {
    if (element.scrollTop !== top || element.scrollLeft !== left) {
      element.scrollTo({ top, left, behavior: 'instant' });
    }
  }

  function settle(element: Element, toldTop: number, left: number, end: number): void {
    const place = places.get(element) ?? { ...AT_START, told: AT_START };
    if (place.isHeld) {
      if (place.isAtEnd) put(element, end, element.scrollLeft);
      return;
    }
    const { told: before, isAtEnd } = place;
    const top = toldTop % SCROLLED_TO_END;
    // The page may have got new text a moment ago, and be about to follow it.
    const isFollowing = before ? toldTop >= SCROLLED_TO_END || (isAtEnd && top >= before.top) : isAtEnd;
    if (isFollowing) put(element, end, left);
    else if (before && (before.top !== top || before.left !== left)) put(element, top, left);
    Object.assign(place, { isAtEnd: isFollowing, told: { top, left } });
    places.set(element, place);
  }

  /**
   * Notes where an element is. What the browser itself moves, because the content has shrunk, is no move of the user's.
   */
  function note(element: Element): void {
    const place = places.get(element);
    if (place) Object.assign(place, { top: element.scrollTop, left: element.scrollLeft });
  }

  return {
    /** Notes what the user is moving, before anything changes. */
    begin(): void {
      moving = new Set(told.map(({ element }) => element).filter((element) => !isWhereItWas(element)));
      told = [];
    },

    tell(element: Element, { scrollTop, scrollLeft }: ElementRecord['props']): void {
      if (scrollTop !== undefined) told.push({ element, top: Number(scrollTop), left: Number(scrollLeft ?? 0) });
    },

    /**
     * Scrolls everything to its place. Comes once the whole tree stands: what is not in the page cannot scroll. All is
     * measured before anything moves.
     */
    finish(): void {
      const still = told.filter(({ element }) => !moving.has(element));
      const ends = still.map(({ element }) => endOf(element));
      for (const [at, { element, top, left }] of still.entries()) settle(element, top, left, ends[at] ?? 0);
      for (const { element } of still) note(element);
    },

    /** Follows the end of what a picture stands in: it has arrived, and that has grown. */
    grow(inner: Element): void {
      for (let element = inner.parentElement; element; element = element.parentElement) {
        const place = places.get(element);
        if (!place?.isAtEnd) continue;
        put(element, endOf(element), element.scrollLeft);
        note(element);
      }
    },

    /** The move that the user has made. Nothing when it was the view that has moved the element. */
    byUser(element: Element): Move | undefined {
      if (isWhereItWas(element)) return undefined;
      const { scrollTop: top, scrollLeft: left } = element;
      const end = endOf(element);
      const isAtEnd = end > 0 && top >= end - AT_END;
      const place: Place = { top, left, isAtEnd, isHeld: true };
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
