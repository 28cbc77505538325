import { $, closeModal, create, onBackdropClick, openModal } from '../../../ui/page/index.ts';

const NO_TEXT = '(empty)';

/** Cuts a text into parts of whole lines. Only those in view are laid out, so it may be as long as it likes. */
const PARTS = /.{1,8000}[^\n]*\n?/gs;

const close = () => closeModal($('codeModal'));

export function startCodeModal(): void {
  $('codeModalClose').addEventListener('click', close);
  onBackdropClick($('codeModal'), close);
}

/** Shows a text to read. */
export function showCodeModal(title: string, text: string): void {
  const body = $('codeModalText');
  Object.assign($('codeModalTitle'), { textContent: title, title });
  body.replaceChildren(...((text || NO_TEXT).match(PARTS) ?? []).map((part) => create('div', {}, part)));
  openModal($('codeModal'), { focus: body, onEscape: close });
  body.scrollTop = 0;
}
