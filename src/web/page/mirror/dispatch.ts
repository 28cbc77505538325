// Carries out in the page what the user did in his browser, as if he had done it here.
import { digitOf } from '../../../manager/chat/digit.ts';
import { PAGE_EVENTS } from '../../protocol/commands.ts';
import { TAKES_FILES } from '../../protocol/uploads.ts';
import type { WebCommand } from '../../records.ts';
import type { Capture } from './capture.ts';
import { createEditorContent } from './clean-editor.ts';
import type { Editors } from './editors.ts';
import { eventOf, type Place, tellFocus } from './events.ts';
import type { Gestures } from './gestures.ts';
import type { Identity } from './identity.ts';
import type { Typing } from './typing.ts';

type Data = WebCommand['data'];

type Input = Pick<WebCommand, 'node' | 'event' | 'data'> & { context?: string };

/** The answer to an input. */
export interface Dispatched {
  dispatched?: true;
  /** Set when the input came too late to do anything. */
  released?: true;
  revision: number;
  editorVersion?: number | null;
  prevented?: boolean;
}

const FORM_FIELDS = 'input, textarea, select';
const FOCUSABLE = 'a[href], button, input, select, textarea, summary, [tabindex], [contenteditable="true"]';

const RELEASE_FIELDS = ['key', 'code', 'ctrlKey', 'metaKey', 'shiftKey', 'altKey', 'isComposing'];
const MODIFIER_CODE = /^(Meta|Control)(Left|Right)$/;

const KEY_EVENT = /^key(down|up)$/;
const TEXT_EVENT = /^(input|change|composition.*)$/;
const PRESS_EVENT = /^(mouse.*|pointer(move|up|cancel)|click|dblclick|contextmenu)$/;
const HELD_EVENT = /^(mouse|pointer)(move|up|cancel)$/;
const SILENT_EVENT = /^(pointerdown|mousedown|focus(in|out)|drag(enter|over|leave|end))$/;
const DRAG_EVENTS = ['dragover', 'dragenter', 'dragleave', 'drop'];

/** Whether the input is the release of a key, and nothing else. */
function isRelease({ event, data }: Input): boolean {
  const { key, code, ...flags } = data;
  const isName = (value: unknown) => typeof value === 'string' && value.length >= 1 && value.length <= 64;
  return (
    event === 'keyup' &&
    Object.keys(data).length === RELEASE_FIELDS.length &&
    RELEASE_FIELDS.every((name) => Object.hasOwn(data, name)) &&
    isName(key) &&
    isName(code) &&
    Object.values(flags).every((flag) => typeof flag === 'boolean')
  );
}

/** Whether a key leads to another view, whatever the page shows by now: Ctrl or ⌘ with a digit. */
const isWayElsewhere = (input: Input) =>
  input.event === 'keydown' && digitOf(eventOf(input) as KeyboardEvent) !== undefined;

/**
 * Whether the input may find nothing any more without a word to the user: the click, the drop or the key that follows
 * is refused by itself, and the second half of a double click is for what the first one hit.
 */
function isPointless(input: Input): boolean {
  return isRelease(input) || SILENT_EVENT.test(input.event) || Number(input.data.detail) > 1;
}

/**
 * Whether no user could get at the element here. His words stay where he typed them, also behind another view, and a
 * message that he has sent leaves from there. It comes without a context, as they do.
 */
function isOutOfReach(element: Element, { event, context }: Input): boolean {
  if (event === 'scroll') return false;
  const isBehind = TEXT_EVENT.test(event) || (event === 'keydown' && context === '');
  return element.matches(':disabled') || element.closest(isBehind ? '.hidden' : '[inert], .hidden') !== null;
}

const takesText = (element: Element | null) =>
  element instanceof HTMLElement &&
  (element.isContentEditable || typeof (element as HTMLInputElement).selectionStart === 'number');

function setSelection(element: Element, { selectionStart, selectionEnd }: Data): void {
  if (typeof selectionStart !== 'number' || typeof selectionEnd !== 'number') return;
  if (!(element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement)) return;
  try {
    element.setSelectionRange(selectionStart, selectionEnd);
  } catch {
    // A number's field, for one, has no such range.
  }
}

function moveFocus(element: Element, event: 'focusin' | 'focusout'): void {
  const plain = event === 'focusin' ? 'focus' : 'blur';
  let isTold = false;
  const hear = () => {
    isTold = true;
  };
  element.addEventListener(plain, hear);
  if (event === 'focusin') (element as HTMLElement).focus({ preventScroll: true });
  else if (document.activeElement === element) (element as HTMLElement).blur();
  element.removeEventListener(plain, hear);
  if (!isTold) tellFocus(element, event);
}

/** Moves the focus as a real press does: to what can have it, or away from where it was. */
function focusPressed(element: Element): void {
  const next = element.closest<HTMLElement>(FOCUSABLE);
  const now = document.activeElement;
  if (next) next.focus({ preventScroll: true });
  else if (now instanceof HTMLElement && now !== document.body) now.blur();
}

export interface DispatchParts {
  identity: Identity;
  editors: Editors;
  capture: Capture;
  gestures: Gestures;
  typing: Typing;
}

export function createDispatch({ identity, editors, capture, gestures, typing }: DispatchParts) {
  const replaceContent = createEditorContent(identity);
  /** The view in which the press under way began. What it has changed itself, by closing a menu, does not end it. */
  let pressedIn: string | undefined;
  /** The element that was pressed, until its click. */
  let pressed: Element | undefined;

  /**
   * Whether a key is for what has the focus by now. One for the page as a whole is: the user's browser may not show yet
   * where that is.
   */
  const isForFocus = ({ node, event }: Input) => KEY_EVENT.test(event) && identity.nodeOf(node) === document.body;

  /**
   * Whether a key is a letter that was typed ahead: the user has opened a field by a key, say, and types on at once.
   */
  function isTypedAhead(input: Input): boolean {
    const { key, ctrlKey, metaKey } = input.data;
    const isSign = input.event === 'keydown' && String(key).length === 1 && !ctrlKey && !metaKey;
    return isSign && isForFocus(input) && takesText(document.activeElement);
  }

  function target(input: Input): Element {
    const { node, event, context } = input;
    if (!PAGE_EVENTS.includes(event)) throw new Error('invalid event');
    const isOfPress = context === pressedIn && PRESS_EVENT.test(event);
    // Text goes where it was typed, whatever has opened over it, so it comes without a context.
    const isLate = context && context !== capture.context() && !isOfPress;
    if (isLate && !isTypedAhead(input) && !isWayElsewhere(input)) throw new Error('stale context');
    const found = identity.nodeOf(node);
    if (!(found instanceof Element) || !document.body.contains(found)) throw new Error('stale node');
    if (!identity.isStill(found)) throw new Error('stale action');
    return isForFocus(input) ? (document.activeElement ?? found) : found;
  }

  /** The element on which the input acts; none when it has become pointless. */
  function reach(input: Input): Element | undefined {
    try {
      const element = target(input);
      if (isOutOfReach(element, input)) throw new Error('stale action');
      return element;
    } catch (failure) {
      // A button that goes up ends what it began, also when that has been drawn anew.
      if (HELD_EVENT.test(input.event)) return document.body;
      if (isPointless(input)) return undefined;
      throw failure;
    }
  }

  function check({ event, data }: Input, element: Element): void {
    if (Object.hasOwn(data, 'html') && (data.editorVersion ?? null) !== editors.versionOf(element)) {
      throw new Error('editor changed; reload its current version before editing');
    }
    if (event === 'dragstart' && !(element instanceof HTMLElement && element.draggable)) {
      throw new Error('invalid drag source');
    }
    if (DRAG_EVENTS.includes(event) && !gestures.isDragging()) throw new Error('drag session missing');
  }

  function apply({ event, data }: Input, element: Element): void {
    const { value, html, checked, selectedIndex, scrollTop = 0, scrollLeft = 0 } = data;
    if (value !== undefined) {
      if (!element.matches(FORM_FIELDS)) throw new Error('target is not a form field');
      typing.put(element, String(value));
      setSelection(element, data);
    }
    if (html !== undefined) {
      if (!(element instanceof HTMLElement && element.isContentEditable)) throw new Error('target is not editable');
      replaceContent(element, html);
    }
    if (checked !== undefined) {
      if (!element.matches('input[type=checkbox], input[type=radio]')) throw new Error('target is not a check field');
      (element as HTMLInputElement).checked = checked === true;
    }
    if (selectedIndex !== undefined && element instanceof HTMLSelectElement) {
      element.selectedIndex = Number(selectedIndex);
    }
    if (event === 'scroll') {
      element.scrollTo({ top: Number(scrollTop), left: Number(scrollLeft), behavior: 'instant' });
    }
  }

  /**
   * Where an input is in this page. Lists and columns are of different heights here and there, so what counts is the
   * place in the element.
   */
  function placeOf(element: Element, { clientX, clientY, offsetX, offsetY }: Data): Place | undefined {
    if (typeof clientX !== 'number' || typeof clientY !== 'number') return undefined;
    if (typeof offsetX !== 'number' || typeof offsetY !== 'number') {
      const { x, y } = gestures.shift();
      return { clientX: clientX + x, clientY: clientY + y };
    }
    const { left, top } = element.getBoundingClientRect();
    return { clientX: left + offsetX, clientY: top + offsetY };
  }

  /** Does what a browser does by itself for a real key. */
  function activate(input: Input, element: Element): void {
    const { event, data } = input;
    if (isTypedAhead(input)) document.execCommand('insertText', false, String(data.key));
    const isBackspace = event === 'keydown' && data.key === 'Backspace';
    if (isBackspace && isForFocus(input) && takesText(element)) document.execCommand('delete');
    const isEnter = event === 'keydown' && data.key === 'Enter';
    const isSpace = event === 'keyup' && data.key === ' ';
    if (isEnter && element instanceof HTMLInputElement && !data.ctrlKey && !data.metaKey && !data.altKey) {
      typing.settle(element);
      element.form?.requestSubmit();
    } else if ((isEnter || isSpace) && element.matches('button, summary')) {
      (element as HTMLElement).click();
    }
  }

  function release(input: Input): Dispatched {
    const { key, code } = input.data;
    end(input, false);
    // The press before this one may have had no click, and must not speak for it.
    if (input.event === 'pointerdown') pressedIn = undefined;
    const isModifier = isRelease(input) && MODIFIER_CODE.exec(String(code))?.[1] === key;
    // The page hides its zoom badge then, wherever the key goes up.
    if (isModifier) document.body.dispatchEvent(eventOf(input));
    return { released: true, revision: capture.step() };
  }

  function begin(input: Input, element: Element, place: Place | undefined): void {
    const { event, data, context } = input;
    if (event === 'dragstart') gestures.beginDrag(element);
    if (event === 'pointermove') gestures.move();
    if (event !== 'pointerdown') return;
    const { clientX, clientY } = { clientX: 0, clientY: 0, ...place };
    const shift = { x: clientX - Number(data.clientX ?? 0), y: clientY - Number(data.clientY ?? 0) };
    gestures.beginPress(element, Number(data.pointerId ?? 0), shift);
    pressedIn = context;
    pressed = element;
  }

  /**
   * Tells a press before a click that came without one, as some do. The page counts on it: it ends a drag for good, for
   * one.
   */
  function pressFirst({ event, data }: Input, element: Element, place: Place | undefined): void {
    const isPressed = pressed !== undefined && element.contains(pressed);
    if (event !== 'click' || Number(data.detail ?? 0) === 0 || isPressed) return;
    for (const type of ['pointerdown', 'pointerup']) element.dispatchEvent(eventOf({ event: type, data }, place));
    // In his browser the user may never have left the field from which a key has taken the focus here.
    if (takesText(element)) focusPressed(element);
  }

  function end({ event }: Input, isPrevented: boolean): void {
    if (event === 'pointerup' || event === 'pointercancel') gestures.endPress();
    if (event === 'dragend' || (event === 'dragstart' && isPrevented)) gestures.endDrag();
    if (event === 'click' || event === 'keydown') pressedIn = undefined;
    if (event === 'click') pressed = undefined;
  }

  return {
    validate(input: Input): { ok: true } {
      const element = reach(input);
      if (element) check(input, element);
      return { ok: true };
    },

    dispatch(input: Input): Dispatched {
      const { event, data } = input;
      const element = reach(input);
      if (!element) return release(input);
      check(input, element);
      apply(input, element);
      if (event === 'focusin' || event === 'focusout') {
        moveFocus(element, event);
        if (event === 'focusin') setSelection(element, data);
        return { dispatched: true, revision: capture.step() };
      }
      if (event === 'change') typing.forget(element);
      if (event === 'click' && takesText(element)) typing.meet(element);
      const place = placeOf(element, data);
      begin(input, element, place);
      pressFirst(input, element, place);
      const isPrevented = !element.dispatchEvent(eventOf(input, place, gestures.transfer()));
      if (!isPrevented) {
        activate(input, element);
        if (event === 'mousedown') focusPressed(element);
      }
      end(input, isPrevented);
      return {
        dispatched: true,
        revision: capture.step(),
        editorVersion: editors.versionOf(element),
        ...(isPrevented && { prevented: true }),
      };
    },

    /** The field that an uploaded file is for. */
    fileField(place: { node: string; context: string }): Element {
      const element = target({ ...place, event: 'paste', data: {} });
      if (!element.matches(TAKES_FILES)) throw new Error('target does not accept files');
      return element;
    },
  };
}
