// The caret of a rich field: kept over waits, and kept in view.
import type { Clock } from '../../../base/clock.ts';
import { outside } from '../outside.ts';
import { cutIntoPortions, isPortion, layOutAtCaret } from './portions.ts';

/** How far content may overflow its field without being scrolled. */
const SLACK = 4;
const MARGIN = 8;
const LINE = 24;
/** How long to wait for a frame at most: a hidden window draws none. */
const FRAME_MS = 100;
const PICTURE_MS = 1500;

const isIn = (host: HTMLElement, range: Range) =>
  host.contains(range.startContainer) && host.contains(range.endContainer);

/** The selection, when it lies in the field. */
export function _kbCaretSnap(host: HTMLElement): Range | undefined {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  return range && isIn(host, range) ? range.cloneRange() : undefined;
}

export function select(range: Range): Range {
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
  layOutAtCaret();
  return range;
}

export function caretToEdge(host: HTMLElement, toStart: boolean): Range {
  const part = toStart ? host.firstChild : host.lastChild;
  const range = document.createRange();
  range.selectNodeContents(part && isPortion(part) ? part : host);
  range.collapse(toStart);
  return select(range);
}

/** Puts the selection back. Without one that still lies in the field, the caret goes to its end. */
export function _kbCaretApply(host: HTMLElement, range: Range | undefined): Range {
  host.focus({ preventScroll: true });
  return range && isIn(host, range) ? select(range) : caretToEdge(host, false);
}

const isSame = (one: Range, other: Range) =>
  [Range.START_TO_START, Range.END_TO_END].every((ends) => one.compareBoundaryPoints(ends, other) === 0);

/**
 * Runs a command of the browser at a place in the field: it can take back no other change. A user who is elsewhere by now
 * stays there, and nothing hears that the focus was away, or the list that he searches would close.
 */
export function changeAt(host: HTMLElement, place: Range | undefined, command: () => void): void {
  const focused = document.activeElement;
  const caret = _kbCaretSnap(host);
  const hasMoved = caret && !(place && isSame(caret, place));
  const silence = new AbortController();
  const options = { capture: true, signal: silence.signal };
  for (const type of focused === host ? [] : ['blur', 'focusout', 'focus', 'focusin']) {
    window.addEventListener(type, (event) => event.stopImmediatePropagation(), options);
  }
  _kbCaretApply(host, place);
  command();
  if (hasMoved) select(caret);
  if (focused !== host && focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  silence.abort();
}

export function deleteNode(host: HTMLElement, node: Node): void {
  const place = document.createRange();
  place.selectNode(node);
  changeAt(host, place, () => document.execCommand('delete'));
}

/**
 * Puts very many lines in place of the selection, in portions as at an opening, and the caret after them. They stand
 * between the parts of the field, so the one that holds the caret is cut in two.
 */
export function insertLines(host: HTMLElement, lines: DocumentFragment, range: Range | undefined): void {
  const place = _kbCaretApply(host, range);
  place.deleteContents();
  const part = [...host.childNodes].find((child) => child.contains(place.startContainer));
  if (part) {
    place.setEndAfter(part);
    const rest = place.extractContents();
    if (rest.textContent || rest.querySelector('img, br')) place.insertNode(rest);
    place.collapse(true);
  }
  cutIntoPortions(lines);
  const last = lines.lastChild;
  // Or all of them would be laid out now. The save that follows measures the content.
  host.classList.add('kb-huge');
  place.insertNode(lines);
  if (last) place.selectNodeContents(last);
  place.collapse(false);
  select(place);
}

interface Edges {
  top: number;
  bottom: number;
}

/** What scrolls when the caret leaves the view: the field itself, or the dialog around it. */
function _kbScroller(host: HTMLElement): HTMLElement {
  const body = host.closest<HTMLElement>('.kb-ed-body');
  const overflows = (element: HTMLElement | null) => element && element.scrollHeight - element.clientHeight > SLACK;
  return !overflows(host) && body && overflows(body) ? body : host;
}

/** Where a caret between two nodes stands. An empty line has no text to measure, but its line break has a box. */
function besideNode({ startContainer, startOffset }: Range): Edges | undefined {
  const after = startContainer.childNodes[startOffset];
  const node = after ?? startContainer.childNodes[startOffset - 1];
  if (!node) return undefined;
  const around = document.createRange();
  around.selectNode(node);
  const { top, bottom } = around.getBoundingClientRect();
  // What counts of a long paragraph or a high picture is the line beside the caret.
  return after ? { top, bottom: Math.min(bottom, top + LINE) } : { top: Math.max(top, bottom - LINE), bottom };
}

function scrollToCaret(host: HTMLElement): void {
  const caret = _kbCaretSnap(host);
  caret?.collapse(true);
  const box = caret && (caret.getClientRects()[0] ?? besideNode(caret));
  if (!box) return;
  const scroller = _kbScroller(host);
  const { top, bottom } = scroller.getBoundingClientRect();
  if (box.top < top + MARGIN) scroller.scrollTop -= top + MARGIN - box.top;
  else if (box.bottom > bottom - MARGIN) scroller.scrollTop += box.bottom - bottom + MARGIN;
}

let _kbSigueCaret = 0;

/** Keeps the caret in view after a change, unless it is elsewhere. */
export function kbSeguirCaret(host: HTMLElement): void {
  _kbSigueCaret ||= requestAnimationFrame(() => {
    _kbSigueCaret = 0;
    if (host.isConnected) scrollToCaret(host);
  });
}

const nextFrame = (clock: Clock) =>
  new Promise<void>((resolve) => {
    requestAnimationFrame(() => resolve());
    clock.after(FRAME_MS, resolve);
  });

const isDrawn = (clock: Clock, image: HTMLImageElement) =>
  new Promise<void>((resolve) => {
    image.decode().then(resolve, resolve);
    clock.after(PICTURE_MS, resolve);
  });

/** Where a field stands, before something is inserted. */
export interface ScrollPlace {
  scroller: HTMLElement;
  top: number;
  height: number;
}

export function scrollPlaceOf(host: HTMLElement): ScrollPlace {
  const scroller = _kbScroller(host);
  return { scroller, top: scroller.scrollTop, height: scroller.scrollHeight };
}

/** Keeps the view where it was before an insert, unless the caret is out of it. Pictures grow as they arrive. */
export async function _kbSettleScroll(
  host: HTMLElement,
  { scroller, top, height }: ScrollPlace,
  images: HTMLImageElement[],
  stands: () => boolean,
): Promise<void> {
  const { clock } = outside;
  await Promise.all(images.map((image) => isDrawn(clock, image)));
  await nextFrame(clock);
  await nextFrame(clock);
  if (!host.isConnected || !stands()) return;
  // A short card may have begun to scroll, and a long one may now be laid out only in part.
  const isSame = _kbScroller(host) === scroller && Math.abs(scroller.scrollHeight - height) <= height / 4;
  if (isSame && Math.abs(scroller.scrollTop - top) > 2) scroller.scrollTop = top;
  scrollToCaret(host);
}
