import { chatInFront } from '../../../conversations/page/panels/index.ts';

export type PlainField = HTMLInputElement | HTMLTextAreaElement;

/** The types of an input that takes words. Any other would take them for its value, or drop its number or date. */
const TEXT_INPUTS = new Set(['text', 'search', 'url', 'tel', 'email', 'password']);

export const isPlainField = (element: Element): element is PlainField =>
  element instanceof HTMLTextAreaElement || element instanceof HTMLInputElement;

/** Whether the user sees the element and could type into it. */
export function takesText(element: Element | null | undefined): element is HTMLElement {
  if (!(element instanceof HTMLElement) || element.closest('[inert]')) return false;
  if (element instanceof HTMLInputElement && !TEXT_INPUTS.has(element.type)) return false;
  return element.matches(':read-write') && element.checkVisibility({ visibilityProperty: true });
}

export function dictationTarget(): HTMLElement | null {
  if (takesText(document.activeElement)) return document.activeElement;
  const composer = chatInFront()?.input;
  return takesText(composer) ? composer : null;
}
