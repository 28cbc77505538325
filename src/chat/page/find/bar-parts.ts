// What the find bar and the board's filter bar are made of.
import { chatState } from '../../../conversations/page/index.ts';
import { borrowFocus, create, hide, isShown, returnFocus, show } from '../../../ui/page/index.ts';
import { QUERY_MAX } from '../../find-text.ts';

export function searchField(id: string, placeholder: string, ariaLabel: string, onText: (text: string) => void) {
  const field = create('input', { id, placeholder, ariaLabel, className: 'field', type: 'text' });
  Object.assign(field, { maxLength: QUERY_MAX, autocomplete: 'off', spellcheck: false });
  field.addEventListener('input', () => onText(field.value));
  return field;
}

export function barButton(id: string, sign: string, label: string, run: () => void): HTMLElement {
  const button = create('button', { id, className: 'bar-btn', type: 'button', title: label, ariaLabel: label }, sign);
  // The caret stays in the field.
  button.addEventListener('mousedown', (event) => event.preventDefault());
  button.addEventListener('click', run);
  return button;
}

export function addBar(id: string, ...parts: HTMLElement[]): HTMLElement {
  return document.body.appendChild(create('div', { id, className: 'find-bar hidden', role: 'search' }, ...parts));
}

export function isBarShown(id: string): boolean {
  const bar = document.getElementById(id);
  return bar !== null && isShown(bar);
}

export function showBar(bar: HTMLElement, field: HTMLElement): void {
  borrowFocus(bar);
  show(bar);
  field.focus();
}

export function hideBar(bar: HTMLElement): void {
  returnFocus(bar, chatState.activePanel?.input);
  hide(bar);
}
