// Typing is the browser's own. Every other key does at the server what it does on the desktop.
import { isEditable, selectionOf } from '../edits.ts';
import { composerOf } from '../messages.ts';
import type { Parts } from '../parts.ts';
import { followPictureKey } from '../pictures.ts';
import { type InputData, VIEW_CHANGED } from '../queue.ts';
import { richTextOf } from '../rich-text.ts';
import { failure } from '../state.ts';
import { isShown, keyFieldsOf, targetOf } from './target.ts';

/** Keys that are parts of a letter, or only change the next key. */
const SILENT = [
  'Dead',
  'Process',
  'Unidentified',
  'Compose',
  'AltGraph',
  'Shift',
  'Alt',
  'CapsLock',
  'Control',
  'Meta',
];
const EDITING = ['Backspace', 'Delete', 'ArrowLeft', 'ArrowRight', 'Home', 'End', 'Insert'];
const UP_AND_DOWN = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown'];
const FIELD_SHORTCUTS = ['a', 'c', 'v', 'x', 'z', 'y'];
const RICH_SHORTCUTS = ['b', 'i', 'u'];
/** The code of an input method's last sign, which some browsers tell only after the word has ended. */
const COMPOSED = 229;

const LINE = 40;
const PAGE = 0.85;

const isMac = /^(Mac|iP)/.test(navigator.platform);

/**
 * Whether the key is a shortcut. Alt and AltGr write signs such as @ and { on many keyboards; Windows calls the second
 * one Ctrl and Alt.
 */
function isCommand(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event;
  const isSign = event.getModifierState('AltGraph') || (ctrlKey && altKey && !/^[a-z\d]$/i.test(key));
  return (ctrlKey || metaKey) && !isSign;
}

const isLong = ({ scrollHeight, clientHeight }: Element) => scrollHeight > clientHeight + 1;

/** Whether a key up or down moves the caret. In a single line it is for the list below it. */
function movesCaret({ key, ctrlKey, metaKey }: KeyboardEvent, field: HTMLElement): boolean {
  if (field.isContentEditable) return true;
  if (field instanceof HTMLInputElement) return !/^(text|search|url|email|tel|password)$/.test(field.type);
  return key.startsWith('Page') ? isLong(field) : !ctrlKey && !metaKey;
}

function isTyping(event: KeyboardEvent, field: HTMLElement): boolean {
  const { key, altKey, metaKey, shiftKey } = event;
  const letter = key.toLowerCase();
  // With Alt alone, arrows go through words on a Mac. Elsewhere they would leave the page.
  if (altKey && !metaKey && !isMac && key.startsWith('Arrow')) return false;
  if (EDITING.includes(key)) return true;
  if (UP_AND_DOWN.includes(key)) return movesCaret(event, field);
  if (key === 'Enter') {
    // In a text that begins with a single line, this key sends it.
    const isText = field instanceof HTMLTextAreaElement;
    return field.isContentEditable || (isText && (shiftKey || (field.rows !== 1 && !isCommand(event))));
  }
  if (!isCommand(event)) return key.length === 1;
  return FIELD_SHORTCUTS.includes(letter) || (field.isContentEditable && RICH_SHORTCUTS.includes(letter));
}

/**
 * Whether the key is the browser's own in any place: to load the page anew, to fill the screen, or to copy what is
 * selected. For a menu by key it tells of a right click.
 */
function isBrowsers({ key, ctrlKey, metaKey, shiftKey }: KeyboardEvent): boolean {
  if (['F5', 'F10', 'F11', 'ContextMenu'].includes(key)) return true;
  if (!ctrlKey && !metaKey) return false;
  const letter = key.toLowerCase();
  return letter === 'r' || (letter === 'c' && !shiftKey && String(getSelection() ?? '') !== '');
}

/** Whether the key is for a list. An open one has its own keys, and a closed one leaves Escape to what it stands in. */
function isLists({ key }: KeyboardEvent, element: Element): boolean {
  const list = element.closest('select');
  if (!list) return false;
  return key !== 'Escape' || !CSS.supports('selector(:open)') || list.matches(':open');
}

/** Whether the key presses a button that sends what stands in its composer. */
function sendsWords({ key, altKey }: KeyboardEvent, element: Element): boolean {
  const isPress = (key === 'Enter' || key === ' ') && !altKey;
  return isPress && Boolean(composerOf(element, 'click', {})?.value.trim());
}

/** Jumps to the beginning or end of a rich text, as its page does by itself. */
function jump(event: KeyboardEvent, element: HTMLElement): boolean {
  const { key, ctrlKey, metaKey, shiftKey, altKey } = event;
  const isJump = (ctrlKey || metaKey) && !shiftKey && !altKey && (key === 'ArrowUp' || key === 'ArrowDown');
  if (!isJump || !element.isContentEditable) return false;
  event.preventDefault();
  event.stopPropagation();
  if (event.type !== 'keydown') return true;
  const selection = getSelection();
  selection?.selectAllChildren(element);
  if (key === 'ArrowUp') selection?.collapseToStart();
  else selection?.collapseToEnd();
  const top = key === 'ArrowUp' ? 0 : element.scrollHeight + 9999;
  for (const box of [element.closest('.kb-ed-body') ?? element, element]) box.scrollTop = top;
  return true;
}

/** Whether a key may scroll, when nothing else takes it. */
const mayScroll = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  UP_AND_DOWN.includes(key) && !ctrlKey && !metaKey && !altKey;

/**
 * What a key scrolls that does nothing else: in a composer, the messages above it. The arrows also walk through lists,
 * but a region is there to be read.
 */
function scrolledBy(event: KeyboardEvent, element: Element): Element | null {
  if (!mayScroll(event)) return null;
  if (!event.key.startsWith('Page')) return element.role === 'region' ? element : null;
  return isEditable(element) ? (element.closest('.panel')?.querySelector('.messages') ?? null) : element;
}

/** Scrolls as a browser does by itself for a key that the page leaves alone. */
function scrollByKey({ key }: KeyboardEvent, from: Element): void {
  const isScroller = (box: Element) => isLong(box) && /auto|scroll/.test(getComputedStyle(box).overflowY);
  let box: Element | null = from;
  while (box && !isScroller(box)) box = box.parentElement;
  const step = key.startsWith('Page') ? (box?.clientHeight ?? 0) * PAGE : LINE;
  box?.scrollBy({ top: key.endsWith('Up') ? -step : step, behavior: 'instant' });
}

export function forwardKeys(parts: Parts): void {
  const { state, host, edits, queue, tools } = parts;
  /** True when the next letter has an accent. Outside a text, the browser tells it only as it would write it. */
  let hasAccent = false;
  /** True when the space that is down presses something, and is no text. */
  let isSpacePress = false;
  /** The field that got the last Enter, which closes one for a name. */
  let entered: Element | undefined;

  /** What stands for the page as a whole. A key for it is for what has the focus at the server by then. */
  const pageOf = (element: Element) => host.firstElementChild ?? element;

  /**
   * The element that a key is for. While the server still works on what came before, the focus is where that takes it,
   * not where it stands here.
   */
  function aimOf(element: HTMLElement, key: string): Element {
    const isLeft = parts.ahead.isLeaving() || (key === 'Escape' && element === entered);
    const isElsewhere = parts.connection.isBehind() && (!isEditable(element) || isLeft);
    return isElsewhere ? pageOf(element) : element;
  }

  /**
   * Sends the first key in a tab that is being taken into use again. `leads`: what is typed from now on is for where this
   * key leads.
   */
  async function afterControl(element: Element, data: InputData, leads = false): Promise<void> {
    const { context } = state;
    const words = edits.wordsFor(element, 'keydown', data);
    async function act(): Promise<void> {
      if (state.context !== context || !element.isConnected) throw failure(VIEW_CHANGED);
      // Where it leads nowhere, that goes on in its field.
      if (leads && isEditable(element)) queue.enqueue(element, 'focusin', selectionOf(element)).catch(() => {});
      await edits.after(element, 'keydown', data, words);
    }
    await (leads ? parts.ahead.lead(act) : parts.ahead.inTurn(act));
  }

  async function press(event: KeyboardEvent, element: HTMLElement): Promise<void> {
    const data = { ...keyFieldsOf(event), ...selectionOf(element) };
    const isSign = event.key === ' ' ? parts.ahead.isWriting() : event.key.length === 1;
    const isLetter = isSign && !isCommand(event) && !isEditable(element);
    if (isLetter && (!state.isController || parts.connection.isBehind())) return parts.ahead.type(data);
    // A rich text keeps its caret only while its user writes there.
    const isShortcut = isCommand(event) && isEditable(element) && !element.isContentEditable;
    if (!state.isController) {
      // What stands half written where a choice leads away from is not to be sent.
      const isElsewhere = parts.ahead.isLeaving() || !(isEditable(element) || parts.ahead.isEmpty());
      if (isElsewhere) return afterControl(pageOf(element), data);
      return afterControl(element, data, isShortcut ? event.key !== 'Enter' : !isEditable(element));
    }
    const answering = edits.after(aimOf(element, event.key), 'keydown', data);
    // A dialog's fields outlive the key.
    const isName = element instanceof HTMLInputElement && !element.closest('[aria-modal]');
    entered = isName && event.key === 'Enter' ? element : undefined;
    if (isShortcut) parts.ahead.leave(element);
    const answer = await answering;
    const isLeft = answer && !answer.result.prevented && !isEditable(element);
    if (isLeft && mayScroll(event)) scrollByKey(event, element);
  }

  function onKey(event: KeyboardEvent): void {
    const { target, type, key, shiftKey } = event;
    const isComposing = edits.isComposing() || event.isComposing || (type !== 'keypress' && event.keyCode === COMPOSED);
    if (!state.session || isBrowsers(event)) return;
    const text = richTextOf(target);
    // This is also for the first key of an input method, whose word would take the picture's place.
    if (type === 'keydown' && text && host.contains(text) && followPictureKey(event, text)) {
      event.preventDefault();
      return;
    }
    if (isComposing) return;
    if (tools.isOpen() || (target instanceof Node && tools.contains(target))) return;
    const found = targetOf(event, host);
    // With the focus nowhere, a shortcut is for the page as a whole. A field that the page has just hidden still has the
    // focus for a moment, and would swallow a letter.
    const element = found && isShown(found) ? found : (host.firstElementChild as HTMLElement | null);
    if (!element || element.closest('.web-login') || isLists(event, element)) return;
    if (type === 'keyup') {
      // Nothing in the page hears any other key go up.
      const isPress = key === ' ' && isSpacePress && !isEditable(element);
      if (key === ' ') isSpacePress = false;
      const isHeard = key === 'Meta' || key === 'Control' || isPress;
      if (!isHeard || !state.isController) return;
      event.preventDefault();
      edits.after(aimOf(element, key), type, keyFieldsOf(event)).catch(edits.tell);
      return;
    }
    if (key === 'Dead') hasAccent = !isEditable(element);
    const isAccented = hasAccent && key.length === 1 && !isCommand(event) && !isEditable(element);
    if (isAccented || SILENT.includes(key) || jump(event, element)) return;
    const isAhead = !isEditable(element) || parts.ahead.isLeaving();
    if (key === 'Backspace' && isAhead && parts.ahead.shorten()) {
      event.preventDefault();
      return;
    }
    const isElsewhere = key === 'Enter' && !shiftKey && isAhead;
    if (isEditable(element) && isTyping(event, element) && !isElsewhere) return;
    // The server hears of the place, as it does for the wheel, and no key has to wait for the one before it.
    const scrolled = scrolledBy(event, element);
    if (scrolled) {
      event.preventDefault();
      scrollByKey(event, scrolled);
      return;
    }
    if (key === 'Tab' && (shiftKey || element.id !== 'kbAgentSearch')) return;
    // The browser presses the link, and the click opens it here.
    if (key === 'Enter' && element.matches('a[href]')) return;
    // So it is with a button that sends words, unless some of them are still on their way to their field.
    if (sendsWords(event, element) && parts.ahead.isEmpty()) return;
    // Without control, the click that follows takes it first.
    const isText = state.isController || !parts.ahead.isEmpty();
    if (key === ' ' && !isText && element.matches('button, summary')) return;
    // The browser tells of a paste only when it may do one itself.
    if (!(isCommand(event) && key.toLowerCase() === 'v')) event.preventDefault();
    // A key that is held moves along, no faster than the server follows. It does nothing twice.
    if (event.repeat && !(/^(Arrow|Page)/.test(key) && queue.isIdle())) return;
    if (key === ' ') isSpacePress = !parts.ahead.isWriting();
    press(event, element).catch(edits.tell);
  }

  document.addEventListener('keydown', onKey, true);
  document.addEventListener(
    'keypress',
    (event) => {
      if (!hasAccent) return;
      hasAccent = false;
      onKey(event);
    },
    true,
  );
  document.addEventListener('keyup', onKey, true);
}
