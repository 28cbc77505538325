// The press and the drag that are under way. They end by themselves when the page turns to something else.
interface Press {
  source: Element;
  pointerId: number;
  /** How far the place under the browser's pointer lies from the same place here. */
  shift: { x: number; y: number };
  hasMoved: boolean;
}

export function createGestures() {
  let press: Press | undefined;
  let drag: { source: Element; transfer: DataTransfer } | undefined;

  function cancel(): void {
    const ended = { press, drag };
    press = undefined;
    drag = undefined;
    if (ended.press) {
      const { source, pointerId } = ended.press;
      const event = new PointerEvent('pointercancel', { bubbles: true, pointerId });
      (source.isConnected ? source : document).dispatchEvent(event);
    }
    if (ended.drag) {
      const { source, transfer } = ended.drag;
      source.dispatchEvent(new CustomEvent('zuv:web-drag-cancel', { bubbles: true }));
      source.dispatchEvent(new DragEvent('dragend', { bubbles: true, dataTransfer: transfer }));
    }
  }

  return {
    cancel,

    /** Ends what the page has turned away from. A press alone may have had it do that, by closing a menu. */
    leave(): void {
      if (drag || press?.hasMoved) cancel();
    },

    shift: () => press?.shift ?? { x: 0, y: 0 },
    isDragging: () => drag !== undefined,
    transfer: () => drag?.transfer ?? new DataTransfer(),

    beginPress(source: Element, pointerId: number, shift: Press['shift']): void {
      press = { source, pointerId, shift, hasMoved: false };
    },
    move(): void {
      if (press) press.hasMoved = true;
    },
    endPress(): void {
      press = undefined;
    },
    beginDrag(source: Element): void {
      drag = { source, transfer: new DataTransfer() };
    },
    endDrag(): void {
      drag = undefined;
    },
  };
}

export type Gestures = ReturnType<typeof createGestures>;
