/*
 * Turns off what a browser does by itself with keys, zooming, drops, navigation and right clicks.
 * Its listeners sit on the window in the capture phase, ahead of the page's elements, and for
 * input events they pass the refusal to `unlessHandled` as a callback. A right click also becomes
 * a request for the caller's own menu.
 */
import { isBrowserKey } from '../keys.ts';
import type { ContextMenuRequest } from '../window.ts';
import { withoutFragment } from '../wire.ts';
import { onMac } from './platform.ts';
import { unlessHandled } from './unless-handled.ts';

const TEXT_INPUT = /^(text|search|url|tel|email|password|number)$/;

function fieldOf(event: Event): HTMLInputElement | HTMLTextAreaElement | undefined {
  // The first entry of the path is the innermost element, even inside an open shadow root, where
  // `target` would name only the host.
  const [target] = event.composedPath();
  const isField = target instanceof HTMLTextAreaElement;
  return isField || (target instanceof HTMLInputElement && TEXT_INPUT.test(target.type)) ? target : undefined;
}

export function isEditable(event: Event): boolean {
  const [target] = event.composedPath();
  const field = fieldOf(event);
  return field ? !field.readOnly && !field.disabled : target instanceof HTMLElement && target.isContentEditable;
}

function contextMenuRequest(event: MouseEvent, editable: boolean, hidden: boolean): ContextMenuRequest {
  // A password's selection is reported as empty, which also rules out cut and copy. An editable
  // password field thus still offers paste alone.
  const selection = hidden ? '' : String(getSelection() ?? '');
  const canCopy = selection !== '';
  const { clientX: x, clientY: y } = event;
  return { x, y, editable, selection, canCut: editable && canCopy, canCopy, canPaste: editable };
}

function guardKeys(): void {
  // A wheel listener that may refuse slows all scrolling, so it listens only from the moment Control goes down.
  function refuseZoom(event: WheelEvent): void {
    if (event.ctrlKey) unlessHandled(event, () => event.preventDefault());
    else removeEventListener('wheel', refuseZoom, true);
  }
  function onKey(event: KeyboardEvent): void {
    if (!event.isTrusted) return;
    // Key repeat does no harm here, as adding the same listener again has no effect.
    if (event.key === 'Control') addEventListener('wheel', refuseZoom, { capture: true, passive: false });
    if (isBrowserKey(event, onMac())) unlessHandled(event, () => event.preventDefault());
  }
  addEventListener('keydown', onKey, true);
}

function guardDrops(): void {
  function onDrag(event: DragEvent): void {
    const transfer = event.dataTransfer;
    // Text may be dropped into an editable field, but files are refused there too, since the
    // browser would take them itself.
    if (!event.isTrusted || !transfer || (isEditable(event) && !transfer.types.includes('Files'))) return;
    unlessHandled(event, () => {
      event.preventDefault();
      transfer.dropEffect = 'none';
    });
  }
  addEventListener('dragover', onDrag, true);
  addEventListener('drop', onDrag, true);
}

function guardDocument(): void {
  navigation.addEventListener('navigate', (event) => {
    const { sameDocument, url } = event.destination;
    // A move to another fragment passes. `pushState` to another path stays in the document, too,
    // but is refused.
    const stays = sameDocument && withoutFragment(url) === withoutFragment(location.href);
    if (!stays && event.navigationType !== 'reload') event.preventDefault();
  });
  // The question that this raises is how the main process learns of a close in time to let the page save.
  addEventListener('beforeunload', (event) => event.preventDefault(), true);
}

/** Keeps the browser from behaving as one. */
export function startGuard(onContextMenu: (request: ContextMenuRequest) => void): void {
  guardKeys();
  guardDrops();
  guardDocument();
  function onRightClick(event: MouseEvent): void {
    if (!event.isTrusted) return;
    // Worked out before `unlessHandled`, because `composedPath()` is empty once the event's
    // dispatch is over.
    const [editable, hidden] = [isEditable(event), fieldOf(event)?.type === 'password'];
    unlessHandled(event, () => {
      event.preventDefault();
      onContextMenu(contextMenuRequest(event, editable, hidden));
    });
  }
  addEventListener('contextmenu', onRightClick, true);
}
