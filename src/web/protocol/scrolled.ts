/**
 * Is added to how far something has scrolled when it stands at its end. Heights differ between the page and a browser's
 * copy of it, so an end is told as an end.
 */
export const SCROLLED_TO_END = 10_000_000;
