// Copy, cut and paste in fields, through the main process's clipboard, and what "select all" means.
import { attemptAsync } from '../../../base/answer.ts';
import { allPanels, hasCommandKey } from '../../../conversations/page/index.ts';
import { hexColour } from '../../../settings/look/values.ts';
import { pasteState } from '../composer/paste.ts';
import { outside } from '../outside.ts';
import { type Field, isTextField, markOf, removeMarked, writeAtMark } from './field-edits.ts';

type Action = (() => unknown) | undefined;

/** Texts outside a chat, as a card that cannot be changed, and blocks of code. */
const TEXTS = 'pre, .kb-resp-body, .kb-rich, #codeModalText';

const readClipboard = async () => (await attemptAsync(() => outside.api.clipRead())) ?? '';

const writeClipboard = (text: string) => attemptAsync(() => outside.api.clipWrite(text).then(() => true));

async function pasteColour(swatch: HTMLInputElement): Promise<void> {
  pasteState.lastPasteHandled = outside.clock.now();
  const before = swatch.value;
  const colour = hexColour((await readClipboard()).trim());
  if (!colour || swatch.value !== before) return;
  swatch.value = colour;
  swatch.dispatchEvent(new Event('input', { bubbles: true }));
}

function swatchAction(swatch: HTMLInputElement, key: string): Action {
  if (key === 'c' || key === 'x') return () => writeClipboard(swatch.value);
  return key === 'v' ? () => pasteColour(swatch) : undefined;
}

async function copy(field: Field, cut: boolean): Promise<void> {
  const mark = markOf(field);
  const selected = mark.range ? mark.value.slice(...mark.range) : '';
  const written = await writeClipboard(selected || mark.value);
  if (written && cut && selected) removeMarked(field, mark);
}

async function paste(field: Field): Promise<void> {
  const mark = markOf(field);
  writeAtMark(field, mark, await readClipboard());
}

function fieldAction(field: Field, key: string): Action {
  if (key === 'a') return () => field.select();
  if (key === 'c' || key === 'x') {
    return field.value === '' || field.type === 'password' ? undefined : () => copy(field, key === 'x');
  }
  // Only the browser's paste event tells a composer of copied files and pictures.
  return key !== 'v' || allPanels().some(({ input }) => input === field) ? undefined : () => paste(field);
}

/** What is read at a place: a text, the answer that it belongs to, or the chat. */
const textAt = (place: Element) =>
  place.closest(TEXTS) ?? place.closest('.msg')?.querySelector('.md') ?? place.closest('.messages');

/** The text in which something is selected. It need not have the focus: a question, for one, takes none. */
function textAroundSelection(): Element | null | undefined {
  const { isCollapsed = true, anchorNode } = getSelection() ?? {};
  const place = isCollapsed ? undefined : anchorNode?.parentElement;
  return place && (textAt(place) ?? place.closest('[aria-modal], .screen > *'));
}

function actionFor(target: EventTarget | null, key: string): Action {
  if (target instanceof HTMLInputElement && target.type === 'color') return swatchAction(target, key);
  if (isTextField(target)) return fieldAction(target, key);
  if (key !== 'a' || !(target instanceof HTMLElement) || target.isContentEditable) return undefined;
  const text = textAt(target) ?? textAroundSelection();
  // The browser would mark the whole window.
  return () => text && getSelection()?.selectAllChildren(text);
}

export function useClipboardByKey(event: KeyboardEvent): void {
  const action = hasCommandKey(event) && !event.altKey && actionFor(event.target, event.key.toLowerCase());
  if (!action) return;
  event.preventDefault();
  action();
}
