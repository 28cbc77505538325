import { hide, show } from './elements.ts';
import { focusNextControl } from './popup.ts';

export interface ModalOptions {
  /** Takes the focus when the layer comes to the front. */
  focus: HTMLElement;
  /** What Escape does while the layer is in front; nothing when absent. */
  onEscape?: () => void;
}

interface Modal extends ModalOptions {
  layer: HTMLElement;
  height: number;
  /** Its number among all openings since the page began. */
  opening: number;
}

let openings = 0;

/** The open layers from back to front, as they are painted: the keyboard belongs to the one that the user sees. */
const modals: Modal[] = [];

/** Where the focus goes when the last layer closes. */
let focusBehind: Element | null = null;

/** Takes keys before anything else in the page. */
let claimant: ((event: KeyboardEvent) => boolean) | undefined;

export function startModals(): void {
  window.addEventListener('keydown', takeKey, true);
  document.addEventListener('focusin', keepFocus);
}

export const isModalOpen = () => modals.length > 0;

/** The open layers, each with its opening: the same one may have been opened anew, with another question. */
export const modalsOpen = (): (string | number)[][] => modals.map(({ layer, opening }) => [layer.id, opening]);

/**
 * Offers every key to `takes` first, for as long as `holder` has the focus. One that it takes does nothing more, not in
 * the menu either. A claim ends with that focus, so none outlives the window that it was made in, however that closes.
 */
export function claimKeys(holder: HTMLElement, takes: (event: KeyboardEvent) => boolean, onEnd: () => void): void {
  holder.focus();
  claimant = takes;
  const end = () => {
    claimant = undefined;
    onEnd();
  };
  holder.addEventListener('blur', end, { once: true });
}

/** Shows a layer and keeps the keyboard inside it. Opening an open layer replaces its options. */
export function openModal(layer: HTMLElement, options: ModalOptions): void {
  if (modals.length === 0) focusBehind = document.activeElement;
  forget(layer);
  show(layer);
  const height = Number(getComputedStyle(layer).zIndex) || 0;
  modals.push({ ...options, layer, height, opening: ++openings });
  modals.sort((one, other) => one.height - other.height);
  if (modals.at(-1)?.layer === layer) options.focus.focus();
}

export function closeModal(layer: HTMLElement): void {
  const wasInFront = modals.at(-1)?.layer === layer;
  forget(layer);
  hide(layer);
  if (!wasInFront) return;
  const next = modals.at(-1)?.focus ?? focusBehind;
  if (modals.length === 0) focusBehind = null;
  if (next instanceof HTMLElement) next.focus({ preventScroll: true });
}

/** Hears clicks beside a layer's card, but neither the end of a selection in it nor the double click that opened it. */
export function onBackdropClick(layer: HTMLElement, run: () => void): void {
  let pressedInCard = false;
  layer.addEventListener('mousedown', (event) => {
    pressedInCard = event.target !== layer;
  });
  layer.addEventListener('click', (event) => {
    if (event.target === layer && !pressedInCard && event.detail < 2) run();
    pressedInCard = false;
  });
}

function forget(layer: HTMLElement): void {
  const index = modals.findIndex((modal) => modal.layer === layer);
  if (index >= 0) modals.splice(index, 1);
}

/** Whether the page itself is meant. The shell's menus and dialogs lie beside the body, with keys of their own. */
const isInPage = (target: EventTarget | null) =>
  !(target instanceof Element) || target.parentElement !== document.documentElement || target === document.body;

function swallow(event: KeyboardEvent): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

function takeKey(event: KeyboardEvent): void {
  if (claimant?.(event)) {
    swallow(event);
    return;
  }
  const front = modals.at(-1);
  if (!front || event.isComposing || !isInPage(event.target)) return;
  // The open list of a select closes by itself, before its dialog does.
  if (event.target instanceof HTMLOptionElement || (event.key !== 'Escape' && event.key !== 'Tab')) return;
  swallow(event);
  if (event.key === 'Tab') focusNextControl(front.layer, event.shiftKey);
  else if (!event.repeat) front.onEscape?.();
}

/** Keeps the focus in the front layer. What asks for it behind, as a panel that opens, gets it when that closes. */
function keepFocus({ target }: FocusEvent): void {
  const front = modals.at(-1);
  if (!front || !(target instanceof Element) || !isInPage(target) || front.layer.contains(target)) return;
  if (!modals.some((modal) => modal.layer.contains(target))) focusBehind = target;
  front.focus.focus();
}
