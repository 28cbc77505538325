import { $, setShown } from './elements.ts';
import { closeModal, openModal } from './modal.ts';

let cancel: (() => void) | undefined;

export function startBusy(): void {
  $('busyCancel').addEventListener('click', () => cancel?.());
}

/** Covers the page during a slow operation. `onCancel` brings a button, and decides itself whether to hide the cover. */
export function showBusy(text?: string, onCancel?: () => void): void {
  cancel = onCancel;
  setBusyText(text || 'Trabajando…');
  setShown($('busyCancel'), Boolean(onCancel));
  // Not the button: a key meant for the page must not cancel the operation.
  openModal($('busyOverlay'), { focus: $('busyCard') });
}

export function setBusyText(text: string): void {
  $('busyText').textContent = text;
}

export function hideBusy(): void {
  cancel = undefined;
  closeModal($('busyOverlay'));
}
