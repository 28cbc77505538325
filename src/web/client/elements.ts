/** Makes an element with some of its properties, and what is in it. */
export function make<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

/** The element that an event is for. Of what is dragged and dropped, some browsers name the text under the pointer. */
export function elementOf(target: unknown): Element | undefined {
  const element = target instanceof Node && !(target instanceof Element) ? target.parentElement : target;
  return element instanceof Element ? element : undefined;
}

export function button(label: string, press: () => unknown): HTMLButtonElement {
  return make('button', { type: 'button', textContent: label, onclick: () => void press() });
}
