/** An element that the markup holds. For one that may be absent, ask the document. */
export function $<Found extends HTMLElement = HTMLElement>(id: string): Found {
  const element = document.getElementById(id);
  if (!element) throw new Error(`The page has no element "${id}".`);
  return element as Found;
}

export function setShown(element: Element, shown: boolean): void {
  element.classList.toggle('hidden', !shown);
}

export const show = (element: Element) => setShown(element, true);

export const hide = (element: Element) => setShown(element, false);

export const isShown = (element: Element) => !element.classList.contains('hidden');

/** Sets a text, but leaves one alone that stays: it keeps its selection, and costs no layout. */
export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}

/** Tells the style sheets how tall the element is, whatever width and so whatever lines it gets. */
export function tellHeight(element: HTMLElement, property: string): void {
  new ResizeObserver(() => {
    document.documentElement.style.setProperty(property, `${element.offsetHeight}px`);
  }).observe(element, { box: 'border-box' });
}

/** A copy of what the markup's template holds. */
export const fromTemplate = (id: string) =>
  document.importNode($<HTMLTemplateElement>(id).content.firstElementChild as HTMLElement, true);

/** A new element with its properties and children. Texts go in as texts, so they need no escaping. */
export function create<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}
