// Rich texts, as the browser of their writer changes them: by its own commands, which his undo can take back.
import { hasWideBlanks, htmlOfTyped } from '../../board/live/html.ts';
import { elementOf } from './elements.ts';

const RICH = '[contenteditable="true"]';

/** The class of what stands for a file until the server has it. */
export const WAITING = 'web-waiting';

export const isWaiting = (text: unknown): boolean =>
  text instanceof Element && text.querySelector(`.${WAITING}`) !== null;

export function richTextOf(target: unknown): HTMLElement | undefined {
  return elementOf(target)?.closest<HTMLElement>(RICH) ?? undefined;
}

const isIn = (text: HTMLElement, { commonAncestorContainer }: Range) => text.contains(commonAncestorContainer);

/** What is selected in the text; a caret counts too. */
export function selectedIn(text: HTMLElement): Range | undefined {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  return range && isIn(text, range) ? range : undefined;
}

export function select(range: Range): void {
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** Puts the caret behind what is selected there, else at the end of the text. */
export function putCaretBehind(text: HTMLElement): void {
  const range = selectedIn(text)?.cloneRange() ?? document.createRange();
  if (!selectedIn(text)) range.selectNodeContents(text);
  range.collapse(false);
  text.focus({ preventScroll: true });
  select(range);
}

/** Inserts nodes as if they were typed. False where the browser takes no command, as behind an open dialog. */
export function insertHtml(...nodes: Node[]): boolean {
  const holder = document.createElement('div');
  holder.append(...nodes);
  return document.execCommand('insertHTML', false, holder.innerHTML);
}

/** So many lines go in as typed text. With more of them, it takes seconds to insert each by itself. */
const FEW_LINES = 50;

/** Inserts words as they are, with all their blanks. */
export function insertText(text: string): void {
  const lines = text.split(/\r\n?|\n/);
  if (lines.length <= FEW_LINES && !hasWideBlanks(text)) {
    document.execCommand('insertText', false, text);
    return;
  }
  document.execCommand('insertHTML', false, htmlOfTyped(lines));
}

/**
 * Deletes a node as its user would. The caret moves there, unless he is elsewhere by now. Then nothing hears that the
 * focus was away, or the list that he searches would close at the server.
 */
export function deleteNode(text: HTMLElement, node: Node): void {
  const focused = document.activeElement;
  const since = getSelection()?.containsNode(node) ? undefined : selectedIn(text)?.cloneRange();
  const range = document.createRange();
  range.selectNode(node);
  const silence = (event: Event) => event.stopImmediatePropagation();
  const silenced = focused === text ? [] : ['blur', 'focusout', 'focus', 'focusin'];
  for (const type of silenced) window.addEventListener(type, silence, true);
  text.focus({ preventScroll: true });
  select(range);
  document.execCommand('delete');
  if (since) select(since);
  if (focused !== text && focused instanceof HTMLElement) focused.focus({ preventScroll: true });
  for (const type of silenced) window.removeEventListener(type, silence, true);
}
