// A scroll event comes a frame late and does not tell its cause, so that is worked out from what changed.

const NEAR_END = 80;

/** A scrolling area at one moment, in px. */
export interface Measures {
  top: number;
  /** The height of its content. */
  total: number;
  width: number;
  height: number;
}

export const distanceToEnd = ({ total, top, height }: Measures) => total - top - height;

export const isNearEnd = (area: Measures) => distanceToEnd(area) < NEAR_END;

export const isResized = (before: Measures, now: Measures) =>
  now.width !== before.width || now.height !== before.height;

/**
 * Whether the user has scrolled, and not the content or the application. `headingUp`: the wheel or a key has just asked
 * for earlier messages.
 */
export function isUsersMove(before: Measures, now: Measures, headingUp: boolean): boolean {
  const rise = before.top - now.top;
  // Nobody arrives at the very end by going up: the content shrank.
  if (rise > 0 && distanceToEnd(now) < 1) return false;
  if (now.total === before.total || isNearEnd(now)) return true;
  // Content that changes moves the position a little, as when a reply takes the place of the status line.
  return headingUp || rise >= now.height;
}
