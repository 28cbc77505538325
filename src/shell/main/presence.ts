import type { WindowEvents } from '../window.ts';
import type { Emitter } from './emitter.ts';
import type { Frame } from './frame.ts';

interface Seen {
  visible: boolean;
  focused: boolean;
}

export interface Presence {
  /** Takes what the page says of itself. One that is never throttled always says that it is seen. */
  report(seen: Seen): void;
  update(): void;
  isVisible(): boolean;
  isFocused(): boolean;
}

/**
 * Tells when a window is shown, hidden, focused or left. The protocol has no events for that, so they come from the
 * page's own.
 */
export function createPresence(frame: Frame, events: Emitter<WindowEvents>): Presence {
  let page: Seen | undefined;
  let told: Seen = { visible: false, focused: false };

  function update(): void {
    const before = told;
    const visible = frame.isShown() && page?.visible === true;
    const focused = visible && page?.focused === true;
    told = { visible, focused };
    if (visible !== before.visible) events.emit(visible ? 'show' : 'hide');
    if (focused !== before.focused) events.emit(focused ? 'focus' : 'blur');
  }

  return {
    report(seen) {
      if (seen.visible && page?.visible === false) frame.seenAgain();
      page = seen;
      update();
    },
    update,
    isVisible: () => told.visible,
    isFocused: () => told.focused,
  };
}
