// Some clipboards that hold a picture alone, a screenshot for one, never tell the page of a paste.
import { pasteState, pasteWithoutEvent } from '../composer/index.ts';
import { outside } from '../outside.ts';
import { chatInFront, isCommand } from './front.ts';

/** By then the browser's own event would have come. */
const EVENT_IS_LATE = 220;
const JUST_BEFORE = 50;

export function pastePictureByKey(event: KeyboardEvent): void {
  if (!isCommand(event, 'v') || event.repeat) return;
  const panel = chatInFront();
  if (!panel || (event.target instanceof HTMLElement && event.target.isContentEditable)) return;
  const { clock } = outside;
  const pressedAt = clock.now();
  clock.after(EVENT_IS_LATE, () => {
    if (pasteState.lastPasteHandled < pressedAt - JUST_BEFORE) void pasteWithoutEvent(panel);
  });
}
