import { $, setShown } from './elements.ts';
import { closeModal, openModal } from './modal.ts';

interface Cover {
  readonly firstText: string;
  text: string;
  onCancel?: () => void;
}

/** One operation's share of the overlay. Neither member touches another operation's, however late it is called. */
export interface BusyHold {
  setText(text: string): void;
  release(): void;
}

/** The operations under way, as the application menu can start one over another. The last one is on show. */
let covers: Cover[] = [];
let plainHold: BusyHold | undefined;

export function startBusy(): void {
  $('busyCancel').addEventListener('click', () => covers.at(-1)?.onCancel?.());
}

function drawFront(): void {
  const front = covers.at(-1);
  if (!front) {
    closeModal($('busyOverlay'));
    return;
  }
  $('busyText').textContent = front.text;
  setShown($('busyCancel'), Boolean(front.onCancel));
  // Not the button: a space meant for the page must not cancel the operation.
  openModal($('busyOverlay'), { focus: $('busyCard'), onEscape: front.onCancel && (() => $('busyCancel').click()) });
}

/** Covers the page during a slow operation. `onCancel` brings a button, and decides itself whether to release the cover. */
export function holdBusy(text: string, onCancel?: () => void): BusyHold {
  const cover = { firstText: text, text, onCancel };
  covers.push(cover);
  drawFront();
  return {
    setText(next) {
      if (covers.at(-1) === cover) setBusyText(next);
      else cover.text = next;
    },
    release() {
      const wasInFront = covers.at(-1) === cover;
      covers = covers.filter((other) => other !== cover);
      if (wasInFront) drawFront();
    },
  };
}

/** Covers the page for callers that keep no hold. They share one: the last to show it decides its text and button. */
export function showBusy(text?: string, onCancel?: () => void): void {
  const replaced = plainHold;
  plainHold = holdBusy(text || 'Trabajando…', onCancel);
  replaced?.release();
}

/** Changes the text on show. An empty one brings back the first. */
export function setBusyText(text: string): void {
  const front = covers.at(-1);
  if (front) front.text = text || front.firstText;
  $('busyText').textContent = front?.text ?? text;
}

export const hideBusy = (): void => plainHold?.release();
