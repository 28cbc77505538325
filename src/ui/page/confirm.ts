import { type Detailed, linesFor } from '../names.ts';
import { t } from '../strings.ts';
import { $, create, setShown } from './elements.ts';
import { closeModal, onBackdropClick, openModal } from './modal.ts';

/** What a question is about. */
export interface Subject {
  /** The names that are shown above the text, so that nobody agrees to it for another one. */
  names?: string[];
  /** What is shown in place of plain names, where more has to be read before anyone agrees. */
  about?: Detailed[];
  /** What is marked on the page while the question is open. */
  marks?: HTMLElement[];
}

export interface Question extends Subject {
  text: string;
  /** What else the user decides with it, such as a tick. */
  choice?: HTMLElement;
  /** The label of the button that agrees; "Sí" when absent. */
  yes?: string;
  /** Whether it takes something away for good. Then the button that agrees is a red one. */
  forGood?: boolean;
  /** The label of a second, destructive way to agree; no such button when absent. */
  danger?: string;
  /** The label of a button that refuses, where a cancelled question stays open; no such button when absent. */
  no?: string;
  /** The label of the button that cancels; "Cancelar" when absent. */
  cancel?: string;
  /** Set when it comes by itself, so that no key of a text that is being typed answers it. */
  comesUnasked?: true;
}

/** `replaced`: another question took the dialog before the user answered. */
export type ConfirmAnswer = 'yes' | 'danger' | 'no' | 'cancel' | 'replaced';

/** The share of the window's height that names may take. */
const ROOM_FOR_NAMES = 0.35;
const NAME_PX = 24;

let settle: ((answer: ConfirmAnswer) => void) | undefined;
let marked: HTMLElement[] = [];

export function startConfirm(): void {
  $('confirmYes').addEventListener('click', () => finish('yes'));
  $('confirmYesPurge').addEventListener('click', () => finish('danger'));
  $('confirmNo').addEventListener('click', () => finish('no'));
  $('confirmCancel').addEventListener('click', () => finish('cancel'));
  onBackdropClick($('confirmClose'), () => finish('cancel'));
}

/** What has the focus first. A question may come while the user types, and the next blank must not agree to it. */
function firstStop({ about, comesUnasked }: Question) {
  // There the arrow keys scroll.
  if (about) return 'confirmNames';
  return comesUnasked ? 'confirmCard' : 'confirmCancel';
}

export function askConfirm(question: Question): Promise<ConfirmAnswer> {
  settle?.('replaced');
  $('confirmText').textContent = question.text;
  point(question);
  offer(question.choice);
  labelButtons(question);
  openModal($('confirmClose'), { focus: $(firstStop(question)), onEscape: () => finish('cancel') });
  // A layer comes back as far down as the question before was read.
  $('confirmNames').scrollTop = 0;
  return new Promise((resolve) => {
    settle = resolve;
  });
}

const detailed = ({ name, lines }: Detailed) =>
  create('li', {}, create('b', {}, name), ...lines.map((line) => create('span', { title: line }, line)));

function point({ names = [], about = [], marks = [] }: Subject): void {
  const lines = linesFor(names, Math.floor((innerHeight * ROOM_FOR_NAMES) / NAME_PX));
  const items = [...about.map(detailed), ...lines.map((line) => create('li', { title: line }, line))];
  $('confirmNames').replaceChildren(...items);
  $('confirmNames').classList.toggle('detailed', about.length > 0);
  $('confirmNames').tabIndex = about.length > 0 ? 0 : -1;
  setShown($('confirmNames'), items.length > 0);
  for (const element of marked) element.classList.remove('is-asked-about');
  for (const element of marks) element.classList.add('is-asked-about');
  marked = marks;
}

function offer(choice?: HTMLElement): void {
  $('confirmChoice').replaceChildren(...(choice ? [choice] : []));
  setShown($('confirmChoice'), Boolean(choice));
}

type Buttons = Pick<Question, 'yes' | 'forGood' | 'danger' | 'no' | 'cancel'>;

function labelButtons({ yes, forGood = false, danger, no, cancel }: Buttons): void {
  $('confirmCancel').textContent = cancel ?? t('cancel');
  $('confirmNo').textContent = no ?? '';
  setShown($('confirmNo'), Boolean(no));
  $('confirmYes').textContent = yes ?? t('yes');
  $('confirmYes').classList.toggle('primary', !forGood);
  $('confirmYes').classList.toggle('danger', forGood);
  $('confirmYesPurge').textContent = danger ?? '';
  setShown($('confirmYesPurge'), Boolean(danger));
}

function finish(answer: ConfirmAnswer): void {
  settle?.(answer);
  settle = undefined;
  closeModal($('confirmClose'));
  point({});
  offer();
  labelButtons({});
}
