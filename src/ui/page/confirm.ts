import { linesFor } from '../names.ts';
import { t } from '../strings.ts';
import { $, create, setShown } from './elements.ts';
import { closeModal, onBackdropClick, openModal } from './modal.ts';

/** What a question is about. */
export interface Subject {
  /** Shown above the text, so that nobody agrees to it for another one. */
  names?: string[];
  /** Marked on the page while the question is open. */
  marks?: HTMLElement[];
}

export interface Question extends Subject {
  text: string;
  /** The label of the button that agrees; "Sí" when absent. */
  yes?: string;
  /** The label of a second, destructive way to agree; no such button when absent. */
  danger?: string;
  /** It comes by itself, so no key of a text that is being typed may answer it. */
  comesUnasked?: true;
}

/** `replaced`: another question took the dialog before the user answered. */
export type ConfirmAnswer = 'yes' | 'danger' | 'cancel' | 'replaced';

/** The share of the window's height that names may take. */
const ROOM_FOR_NAMES = 0.35;
const NAME_PX = 24;

let settle: ((answer: ConfirmAnswer) => void) | undefined;
let marked: HTMLElement[] = [];

export function startConfirm(): void {
  $('confirmYes').addEventListener('click', () => finish('yes'));
  $('confirmYesPurge').addEventListener('click', () => finish('danger'));
  $('confirmCancel').addEventListener('click', () => finish('cancel'));
  onBackdropClick($('confirmClose'), () => finish('cancel'));
}

export function askConfirm(question: Question): Promise<ConfirmAnswer> {
  settle?.('replaced');
  $('confirmText').textContent = question.text;
  point(question);
  labelButtons(question);
  // A question may arrive while the user types, and the next space bar must not agree to it.
  const focus = $(question.comesUnasked ? 'confirmCard' : 'confirmCancel');
  openModal($('confirmClose'), { focus, onEscape: () => finish('cancel') });
  return new Promise((resolve) => {
    settle = resolve;
  });
}

function point({ names = [], marks = [] }: Subject): void {
  const lines = linesFor(names, Math.floor((innerHeight * ROOM_FOR_NAMES) / NAME_PX));
  $('confirmNames').replaceChildren(...lines.map((line) => create('li', { title: line }, line)));
  setShown($('confirmNames'), lines.length > 0);
  for (const element of marked) element.classList.remove('is-asked-about');
  for (const element of marks) element.classList.add('is-asked-about');
  marked = marks;
}

function labelButtons({ yes, danger }: Pick<Question, 'yes' | 'danger'>): void {
  $('confirmCancel').textContent = t('cancel');
  $('confirmYes').textContent = yes ?? t('yes');
  $('confirmYesPurge').textContent = danger ?? '';
  setShown($('confirmYesPurge'), Boolean(danger));
}

function finish(answer: ConfirmAnswer): void {
  settle?.(answer);
  settle = undefined;
  closeModal($('confirmClose'));
  point({});
  labelButtons({});
}
