export interface Point {
  x: number;
  y: number;
}

export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className: string,
  ...children: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  made.className = className;
  made.append(...children);
  return made;
}

/**
 * Whether the element lies under the point. Asks its geometry, because a modal dialog of the page takes everything else
 * out of the browser's own hit test.
 */
export function contains(target: Element, { x, y }: Point): boolean {
  const { left, right, top, bottom } = target.getBoundingClientRect();
  return x >= left && x < right && y >= top && y < bottom;
}

/** The neighbour of `current` in a ring; the first or last one when there is no `current`. */
export function neighbour<T>(ring: T[], current: T | null | undefined, step: 1 | -1): T | undefined {
  const index = ring.indexOf(current as T);
  return ring.at(index < 0 ? Math.min(step, 0) : (index + step) % ring.length);
}

/** Hears real events before any listener of the page, which all come later. */
export function intercept<Type extends keyof WindowEventMap>(
  types: readonly Type[],
  listener: (event: WindowEventMap[Type]) => void,
  passive = false,
): void {
  for (const type of types) {
    window.addEventListener(type, (event) => event.isTrusted && listener(event), { capture: true, passive });
  }
}
