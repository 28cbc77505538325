// Presses and clicks.
import { isEditable, selectionOf } from '../edits.ts';
import { composerOf } from '../messages.ts';
import type { Parts } from '../parts.ts';
import { selectPicture } from '../pictures.ts';
import { type InputData, idOf, VIEW_CHANGED } from '../queue.ts';
import { richTextOf } from '../rich-text.ts';
import { failure } from '../state.ts';
import { forwardDrags } from './drags.ts';
import { createMoves } from './moves.ts';
import { forwardSizes } from './sizes.ts';
import { fieldsOf, placedFieldsOf, pointerIdOf, targetOf } from './target.ts';

/** Elements that act on a click alone, so everything else that a press tells would be for nothing. */
const CLICK_ONLY =
  '#wsMenuBtn, #wsMenu .ws-chip, #historyBtn, .brandlabel, #tbKanban, #tbPrompts, #tbSkills, #tbLoops, #tbVault';
/** Elements for which the browser opens something by itself. */
const OPENS = 'select, option, input[type=color]';
/** Fields without a caret: a press is for what they say. */
const SWITCHES = 'input[type=checkbox], input[type=radio]';

/** Fields that mark what stands in them for whoever comes there: what he types takes its place. */
const MARKED = '.kb-pick input[role=combobox]';

/** How far a press moves, in px, before it is a drag: further than a hand trembles. */
const DRAG = 5;

const PRESS_EVENTS = ['pointerdown', 'pointerup', 'pointercancel', 'mousedown', 'mouseup'] as const;

interface Press {
  begun: PointerEvent;
  node: string;
  context: string;
  pointerId: number;
  isUp?: boolean;
  /** True when the page kept the browser from its own reaction, so it has none here either. */
  isPrevented?: boolean;
}

export interface Gestures {
  isPressing(): boolean;
  forget(): void;
}

const selectedText = () => String(getSelection() ?? '');

export function forwardPointer(parts: Parts): Gestures {
  const { state, host, edits, queue } = parts;
  const moves = createMoves();
  const drags = forwardDrags(parts, moves);
  forwardSizes(parts);
  let press: Press | undefined;
  /** What was selected before the last press. */
  let selectedBefore = '';
  const ignore = () => {};

  /** The element of a press, unless that has the press to itself: in fields it is for the caret. */
  function pressedIn(event: Event): HTMLElement | undefined {
    const element = targetOf(event, host);
    return !element || element.closest(CLICK_ONLY) || isEditable(element) ? undefined : element;
  }

  /** The press that an event belongs to. */
  function pressOf(event: MouseEvent): Press | undefined {
    return press && (!(event instanceof PointerEvent) || pointerIdOf(event) === press.pointerId) ? press : undefined;
  }

  /** Ends a press by itself: the button went up where nobody told it, or the user has turned to something else. */
  function breakOff(): void {
    if (!press) return;
    const { node, context, pointerId } = press;
    press = undefined;
    moves.forget();
    queue.enqueue(node, 'pointercancel', { pointerId }, context).catch(ignore);
    queue.enqueue(node, 'mouseup', { button: 0, buttons: 0 }, context).catch(ignore);
  }

  function begin(event: PointerEvent): void {
    breakOff();
    selectedBefore = selectedText();
    const node = idOf(pressedIn(event));
    if (node && state.isController)
      press = { begun: event, node, context: state.context, pointerId: pointerIdOf(event) };
  }

  function onPress(event: MouseEvent): void {
    const { type } = event;
    if (event instanceof PointerEvent && type === 'pointerdown') begin(event);
    const own = pressOf(event);
    const element = pressedIn(event);
    if (!state.isController || !(own || element)) return;
    moves.flush();
    const data = type.endsWith('down') && element ? placedFieldsOf(event, element) : fieldsOf(event);
    queue.enqueue(own?.node ?? idOf(element), type, data, own?.context).then((answer) => {
      if (own && type === 'mousedown') own.isPrevented = answer?.result.prevented;
    }, ignore);
    if (!own || (type !== 'pointerup' && type !== 'pointercancel')) return;
    own.isUp = true;
    // The mouse goes up only after its pointer.
    setTimeout(() => {
      if (press === own) press = undefined;
    });
  }

  function onMove(event: MouseEvent): void {
    const own = pressOf(event);
    if (!own || own.isUp) return;
    if (event.buttons === 0) {
      breakOff();
      return;
    }
    // Dragging a divider marks no text, for example.
    const isMarking = own.isPrevented && selectedText() !== '' && !isEditable(document.activeElement);
    if (isMarking) getSelection()?.removeAllRanges();
    const data = fieldsOf(event);
    moves.add(event.type, () => void queue.enqueue(own.node, event.type, data, own.context).catch(ignore));
  }

  for (const type of PRESS_EVENTS) document.addEventListener(type, onPress, true);
  for (const type of ['pointermove', 'mousemove'] as const) document.addEventListener(type, onMove, true);
  document.addEventListener('selectstart', (event) => press?.isPrevented && event.preventDefault(), true);
  window.addEventListener('blur', () => {
    breakOff();
    drags.end({});
  });

  /**
   * Whether a click only ends a drag. When the button goes up elsewhere, what lies around both places gets a click for
   * it, which nobody has meant.
   */
  function endsDrag({ clientX, clientY, target }: MouseEvent): boolean {
    if (!press || press.begun.target === target || (target as Element).closest('button, a, summary')) return false;
    return Math.hypot(clientX - press.begun.clientX, clientY - press.begun.clientY) > DRAG;
  }

  async function clickAfterControl(element: HTMLElement, data: InputData): Promise<void> {
    const { context } = state;
    const words = edits.wordsFor(element, 'click', data);
    const isText = isEditable(element) && !element.matches(SWITCHES);
    async function act(): Promise<void> {
      if (state.context !== context || !element.isConnected) throw failure(VIEW_CHANGED);
      if (isText) {
        // What was typed before belongs where the press before this one leads.
        parts.ahead.flush();
        // Its user may have gone on to another place since, and types there.
        const isThere = document.activeElement === element;
        if (isThere) queue.enqueue(element, 'focusin', selectionOf(element)).catch(ignore);
        await edits.flushAll();
      } else {
        await edits.after(element, 'click', data, words);
      }
    }
    // What is typed from now on is for what this opens.
    if (!isText && !words) return parts.ahead.lead(act);
    parts.ahead.stay();
    await parts.ahead.inTurn(act);
  }

  /** Marks a field's text at once, as the page does: what is typed next must not come behind it. */
  function mark(event: MouseEvent): void {
    const field = event.target;
    if (!(field instanceof HTMLInputElement && field.matches(MARKED)) || field === document.activeElement) return;
    // The press would go on to place a caret.
    event.preventDefault();
    field.focus();
    field.select();
  }

  function onClick(event: MouseEvent): void {
    const element = targetOf(event, host);
    const target = event.target as Element;
    if (!element || endsDrag(event)) return;
    if (selectPicture(event)) {
      event.preventDefault();
      // The server knows nothing of this choice, and its next state would end it.
      parts.view.editing.add(idOf(richTextOf(target)));
      if (!parts.control.isFresh()) parts.control.ensure(true).catch(edits.tell);
      return;
    }
    const link = target.closest<HTMLAnchorElement>('a[href]');
    if (link && /^https?:/i.test(link.href)) {
      event.preventDefault();
      window.open(link.href, '_blank', 'noopener,noreferrer');
      return;
    }
    // Who marks text wants to copy it.
    const selected = event.detail > 0 && !isEditable(element) ? selectedText() : '';
    if (selected !== '' && selected !== selectedBefore) return;
    const data = placedFieldsOf(event, element);
    const isFresh = parts.control.isFresh();
    if (isFresh && target.closest(OPENS)) return;
    event.preventDefault();
    (isFresh ? edits.after(element, 'click', data) : clickAfterControl(element, data)).catch(edits.tell);
    // The page gives it the focus, too, but whoever has sent his words there may write on at once.
    composerOf(element, 'click', data)?.focus({ preventScroll: true });
  }

  function onOtherClick(event: MouseEvent): void {
    const { type, target } = event;
    const element = targetOf(event, host);
    if (!element || !state.isController) return;
    const isSelected = selectedText() !== '' && getSelection()?.containsNode(target as Node, true);
    if (type === 'contextmenu' && (isEditable(element) || isSelected)) return;
    event.preventDefault();
    edits.after(element, type, placedFieldsOf(event, element)).catch(ignore);
  }

  host.addEventListener('mousedown', mark, true);
  host.addEventListener('click', onClick, true);
  for (const type of ['dblclick', 'contextmenu'] as const) host.addEventListener(type, onOtherClick, true);

  return {
    isPressing: () => press !== undefined,
    forget(): void {
      press = undefined;
      drags.forget();
      moves.forget();
    },
  };
}
