import { t } from '../strings.ts';
import { $, setShown } from './elements.ts';
import { closeModal, onBackdropClick, openModal } from './modal.ts';

export interface Question {
  text: string;
  /** The label of the button that agrees; "Sí" when absent. */
  yes?: string;
  /** The label of a second, destructive way to agree; no such button when absent. */
  danger?: string;
}

/** `replaced`: another question took the dialog before the user answered. */
export type ConfirmAnswer = 'yes' | 'danger' | 'cancel' | 'replaced';

let settle: ((answer: ConfirmAnswer) => void) | undefined;

export function startConfirm(): void {
  $('confirmYes').addEventListener('click', () => finish('yes'));
  $('confirmYesPurge').addEventListener('click', () => finish('danger'));
  $('confirmCancel').addEventListener('click', () => finish('cancel'));
  onBackdropClick($('confirmClose'), () => finish('cancel'));
}

export function askConfirm(question: Question): Promise<ConfirmAnswer> {
  settle?.('replaced');
  $('confirmText').textContent = question.text;
  labelButtons(question);
  // A question may arrive while the user types, and the next space bar must not agree to it.
  openModal($('confirmClose'), { focus: $('confirmCancel'), onEscape: () => finish('cancel') });
  return new Promise((resolve) => {
    settle = resolve;
  });
}

function labelButtons({ yes, danger }: Omit<Question, 'text'>): void {
  $('confirmCancel').textContent = t('cancel');
  $('confirmYes').textContent = yes ?? t('yes');
  $('confirmYesPurge').textContent = danger ?? '';
  setShown($('confirmYesPurge'), Boolean(danger));
}

function finish(answer: ConfirmAnswer): void {
  settle?.(answer);
  settle = undefined;
  closeModal($('confirmClose'));
  labelButtons({});
}
