// Putting find marks into text and taking them out. A text node stays the same node through both.
import type { ChatMessage } from '../../../conversations/records.ts';
import { create } from '../../../ui/page/index.ts';
import { countMatches } from '../../find-text.ts';
import { keepingSelection } from './text-nodes.ts';

const MARK = 'mark.find-hit';

/** What is rewritten all the time while a turn runs, and the characters that stand behind icons. */
const NOT_SEARCHED = '.status-line, .zuv-thinking, .status-meta, .glyph, .code-copy, .file-reveal, textarea';

/** Text with matches. */
export interface Piece {
  /** What holds it for as long as the find is open: a chat's message, else the element around the text. */
  holder: ChatMessage | Element;
  /** The number of its first match in the container, from 0. */
  first: number;
  count: number;
  /** Absent for text that is not on screen and must be drawn first. */
  node?: Text;
}

export const isSearched = (node: Node) => !(node instanceof Element ? node : node.parentElement)?.closest(NOT_SEARCHED);

export function totalOf(pieces: Piece[]): number {
  const last = pieces.at(-1);
  return last ? last.first + last.count : 0;
}

export function collect(pieces: Piece[], piece: Omit<Piece, 'first'>): void {
  if (piece.count > 0) pieces.push({ ...piece, first: totalOf(pieces) });
}

/** Counts the matches that a text node shows. `isSeen` tells whether an element would show its text. */
export function countIn(node: Text, pattern: RegExp, isSeen: (element: Element) => boolean): number {
  const { data, parentElement } = node;
  const count = countMatches(data, pattern);
  return count > 0 && data.trim() && parentElement && isSearched(node) && isSeen(parentElement) ? count : 0;
}

export const isOnScreen = (element: Element) => element.checkVisibility({ visibilityProperty: true });

function markPiece(node: Text, first: number, pattern: RegExp, from: number, to: number): HTMLElement[] {
  const text = node.data;
  const matches = [
    ...text
      .matchAll(pattern)
      .take(to - first)
      .drop(Math.max(0, from - first)),
  ];
  const rest = new DocumentFragment();
  const marks = matches.map(({ 0: word, index }, at) => {
    const mark = rest.appendChild(create('mark', { className: 'find-hit' }, word));
    const between = text.slice(index + word.length, matches[at + 1]?.index);
    if (between) rest.append(between);
    return mark;
  });
  node.data = text.slice(0, matches[0]?.index);
  node.after(rest);
  return marks;
}

/** Marks the matches with the numbers `from` up to, not including, `to`. */
export function markMatches(container: Element, pieces: Piece[], pattern: RegExp, from: number, to: number) {
  const due = pieces.filter(({ first, count }) => first < to && first + count > from);
  return due.length > 0
    ? keepingSelection(container, () =>
        due.flatMap(({ node, first }) => (node ? markPiece(node, first, pattern, from, to) : [])),
      )
    : [];
}

const isPlain = (node: Node | null) => node instanceof Text || (node instanceof Element && node.matches(MARK));

/** Joins a mark with all the text and marks that follow it. `normalize` would copy a long text again for each mark. */
function dissolve(mark: Element): void {
  const { previousSibling, parentNode } = mark;
  if (!parentNode) return;
  const joined = previousSibling instanceof Text ? previousSibling : parentNode.insertBefore(new Text(), mark);
  let text = joined.data;
  for (let next = joined.nextSibling; next && isPlain(next); next = joined.nextSibling) {
    text += next.textContent;
    next.remove();
  }
  joined.data = text;
}

export function clearFindHighlights(container: Element | null | undefined): void {
  const marks = container?.querySelectorAll(MARK);
  if (container && marks?.length) keepingSelection(container, () => marks.forEach(dissolve));
}

/** The element's content as it is to be stored. The marks on screen stay. */
export function htmlWithoutFindMarks(element: Element): string {
  if (!element.querySelector(MARK)) return element.innerHTML;
  // In a document without a window, the copies of pictures load nothing.
  const copy = document.implementation.createHTMLDocument().importNode(element, true);
  for (const mark of copy.querySelectorAll(MARK)) mark.replaceWith(...mark.childNodes);
  return copy.innerHTML;
}
