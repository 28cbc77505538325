import { $, closeModal, onBackdropClick, openModal } from '../../../ui/page/index.ts';

const NO_TEXT = '(empty)';

const close = () => closeModal($('codeModal'));

export function startCodeModal(): void {
  $('codeModalClose').addEventListener('click', close);
  onBackdropClick($('codeModal'), close);
}

/** A text to read. */
export function showCodeModal(title: string, text: string): void {
  const body = $('codeModalText');
  Object.assign($('codeModalTitle'), { textContent: title, title });
  body.textContent = text || NO_TEXT;
  openModal($('codeModal'), { focus: body, onEscape: close });
  body.scrollTop = 0;
}
