export interface Drag {
  /** Called as the pointer moves, with its offsets from where the button was pressed. */
  move(dx: number, dy: number, event: MouseEvent): void;
  end(): void;
}

/** Follows the pointer until its button is up, also when that happened where the page could not see it. */
export function followDrag(press: MouseEvent, drag: Drag): void {
  press.preventDefault();
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  const end = () => {
    listeners.abort();
    drag.end();
  };
  const move = (event: MouseEvent) => {
    if (event.buttons & 1) drag.move(event.clientX - press.clientX, event.clientY - press.clientY, event);
    else end();
  };
  document.addEventListener('mousemove', move, options);
  document.addEventListener('mouseup', ({ button }) => button === 0 && end(), options);
  window.addEventListener('blur', end, { signal: listeners.signal });
}
