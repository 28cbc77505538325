function firstQueued(container: HTMLElement): Element | null {
  let row = container.firstElementChild;
  while (row && !row.classList.contains('queued')) row = row.nextElementSibling;
  return row;
}

/** Puts `el` last but above the messages that wait, so that a chat reads task, reply, task, reply. */
export function antesDeLaCola(container: HTMLElement, el: HTMLElement): void {
  const queued = firstQueued(container);
  // Moving an element to where it stands would take its focus and start its animations again.
  const inPlace = el === queued || (el.parentElement === container && el.nextElementSibling === queued);
  if (!inPlace) container.insertBefore(el, queued);
}
