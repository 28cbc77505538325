export interface Point {
  x: number;
  y: number;
}

export interface Drag {
  /** Brings the screen up to date with the pointer. True asks for the next frame too, though the pointer may rest. */
  follow(pointer: Point): boolean;
  /** Ends the drag. `dropped`: the button was let go, and nothing broke the drag off. */
  end(dropped: boolean): void;
}

interface PressOptions {
  /** Whether the pointer has come far enough for a drag. Until then, the press may still become a click. */
  isDrag(dx: number, dy: number): boolean;
  /** Starts the drag. Undefined when there is nothing left to drag. */
  start(): Drag | undefined;
  onBreak?(): void;
}

let refresh: (() => void) | undefined;

/** Brings a drag up to date after the board was painted under it. */
export const refreshDrag = () => refresh?.();

/** Keeps the click of a drag from everybody. A drag that is broken off has one too, once the button goes up. */
function swallowClick(): void {
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  // One without a count is made by a key.
  addEventListener('click', (event) => event.detail > 0 && event.stopImmediatePropagation(), options);
  addEventListener('pointerdown', () => listeners.abort(), options);
}

/**
 * Follows a press until its button is up. The page is measured and changed once a frame, because a pointer may report
 * many moves in one.
 */
export function followPress(press: PointerEvent, { isDrag, start, onBreak }: PressOptions): void {
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  const pointer: Point = { x: press.clientX, y: press.clientY };
  let drag: Drag | undefined;
  let frame = 0;

  const schedule = () => {
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      if (drag?.follow(pointer)) schedule();
    });
  };

  function end(dropped: boolean): void {
    listeners.abort();
    cancelAnimationFrame(frame);
    refresh = undefined;
    if (!dropped) onBreak?.();
    const ending = drag;
    drag = undefined;
    if (!ending) return;
    swallowClick();
    if (dropped) ending.follow(pointer);
    ending.end(dropped);
  }

  function begin(): void {
    drag = start();
    if (drag) refresh = schedule;
    else end(false);
  }

  function move({ clientX, clientY, buttons, pointerId }: PointerEvent): void {
    if (pointerId !== press.pointerId) return;
    Object.assign(pointer, { x: clientX, y: clientY });
    // Without the button, it went up where the page could not see it.
    if (!(buttons & 1)) end(false);
    else if (!drag && isDrag(clientX - press.clientX, clientY - press.clientY)) begin();
    if (drag) schedule();
  }

  addEventListener('pointermove', move, options);
  addEventListener(
    'pointerup',
    ({ clientX, clientY, pointerId }) => {
      if (pointerId !== press.pointerId) return;
      Object.assign(pointer, { x: clientX, y: clientY });
      end(true);
    },
    options,
  );
  // The wheel scrolls also while the pointer rests.
  addEventListener('scroll', () => drag && schedule(), options);
  addEventListener('pointercancel', () => end(false), options);
  addEventListener('blur', () => end(false), { signal: listeners.signal });
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Escape' || !drag) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      end(false);
    },
    options,
  );
}
