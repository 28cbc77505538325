export const part = <Found extends HTMLElement = HTMLElement>(element: HTMLElement, selector: string) =>
  element.querySelector(selector) as Found;

/** Where the menu of a button opens: at the pointer, or below the button when a key has pressed it. */
export function placeOf(event: MouseEvent, button = event.currentTarget as Element): { x: number; y: number } {
  if (event.detail > 0) return event;
  const { left, bottom } = button.getBoundingClientRect();
  return { x: left, y: bottom + 6 };
}
