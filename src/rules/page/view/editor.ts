// The window in which the user writes a rule or a prompt. However it closes, what was written stays as a draft until it
// is saved or given up.
import type { Cancel } from '../../../base/clock.ts';
import { beforeLeaving } from '../../../shell/page/index.ts';
import { closeModal, create, onBackdropClick, openModal, setShown, showToast } from '../../../ui/page/index.ts';
import { outside } from '../list.ts';
import { type Draft, draftOf, keepDraft } from './drafts.ts';

const CLOSE = 'Cerrar';
const DRAFT_STAYS = 'Sin guardar: queda como borrador.';
const IS_DRAFT = 'Este es tu borrador, aún sin guardar.';
const [GIVE_UP, TAKE_UP] = ['Descartar borrador', 'Recuperar borrador'];

/** How long after the last key the draft is kept. */
const DRAFT_PAUSE = 500;

export interface Editing {
  /** Tells its draft from others. */
  id: string;
  heading: string;
  fields: { label: string; text: string; isLong?: boolean }[];
  note: string;
  button: string;
  /** Saves the texts. Gets them as they are, and as the writing began from them. False leaves the editor open. */
  save(now: string[], before: string[]): boolean | Promise<boolean>;
  /** Called when words were written that wait as a draft, maybe until the next start. */
  onDraft?(): void;
  /** Called when the editor has closed. There may be a draft now, or none any more. */
  onClose(): void;
}

/** Keeps the words of the editor that is open. */
let keepWords: (() => void) | undefined;

export function startEditor(): void {
  beforeLeaving(() => keepWords?.());
}

function fieldElement({ label, isLong }: Editing['fields'][number]): HTMLInputElement | HTMLTextAreaElement {
  const shared = { className: 'field', placeholder: label, ariaLabel: label, spellcheck: false };
  return isLong ? create('textarea', shared) : create('input', { ...shared, type: 'text', autocomplete: 'off' });
}

function createWindow({ heading, fields, button }: Editing) {
  const inputs = fields.map(fieldElement);
  const note = create('p', { className: 'editor-note' });
  const swap = create('button', { type: 'button', className: 'btn quiet' });
  const go = create('button', { type: 'button', className: 'btn primary' }, button);
  const cross = create('button', { type: 'button', className: 'btn quiet dialog-close', ariaLabel: CLOSE }, '✕');
  const title = create('h2', { className: 'dialog-title', title: heading }, heading);
  const card = create(
    'div',
    { className: 'dialog-card editor-card', role: 'dialog', ariaModal: 'true', ariaLabel: heading },
    create('div', { className: 'dialog-head' }, title, cross),
    ...inputs,
    create('div', { className: 'editor-foot' }, note, swap, go),
  );
  return { layer: create('div', { className: 'backdrop' }, card), inputs, note, swap, go, cross };
}

/**
 * A text as it is saved. A field has line feeds alone. What the user did not touch stays as it was, and the rest keeps
 * the file's line ends.
 */
function asWritten(now: string, shown: string, before: string): string {
  if (now === shown) return before;
  return before.includes('\r\n') ? now.replace(/\n/g, '\r\n') : now;
}

export function openEditor(editing: Editing): void {
  if (keepWords) return;
  const { id, fields } = editing;
  const { layer, inputs, note, swap, go, cross } = createWindow(editing);
  const stored = fields.map(({ text }) => text);
  const draft = draftOf(id);
  let before = stored;
  /** How the fields show `before`. */
  let shown: string[] = [];
  let isDraft = false;
  /** What the quiet button brings back, with all that was written there. */
  let other: Draft = { now: stored, before: stored };
  let cancelKeeping: Cancel | undefined;

  function fill(texts: string[]): string[] {
    inputs.forEach((input, at) => {
      input.value = texts[at] ?? '';
      input.setSelectionRange(0, 0);
    });
    return inputs.map(({ value }) => value);
  }

  function begin(withDraft: boolean, from: Draft): void {
    isDraft = withDraft;
    before = from.before;
    shown = fill(before);
    fill(from.now);
    note.textContent = withDraft ? IS_DRAFT : editing.note;
    swap.textContent = withDraft ? GIVE_UP : TAKE_UP;
  }

  const texts = () => inputs.map(({ value }, at) => asWritten(value, shown[at] ?? '', before[at] ?? ''));
  const isChanged = () => inputs.some(({ value }, at) => value !== shown[at]);

  function keep(): void {
    cancelKeeping?.();
    keepDraft(id, isChanged() ? { now: texts(), before } : undefined);
    if (isChanged()) editing.onDraft?.();
  }

  function close(): void {
    cancelKeeping?.();
    keepWords = undefined;
    closeModal(layer);
    layer.remove();
    editing.onClose();
  }

  function leave(): void {
    keep();
    // One that is being saved is told of only if that fails.
    if (isChanged() && !go.disabled) showToast(DRAFT_STAYS);
    close();
  }

  function setBusy(isBusy: boolean): void {
    for (const button of [go, swap]) button.disabled = isBusy;
    for (const input of inputs) input.readOnly = isBusy;
  }

  async function save(): Promise<void> {
    keep();
    setBusy(true);
    const isSaved = await editing.save(texts(), before);
    setBusy(false);
    if (!isSaved) return;
    keepDraft(id);
    if (layer.isConnected) close();
    else editing.onClose();
  }

  for (const input of inputs) {
    input.addEventListener('input', () => {
      cancelKeeping?.();
      cancelKeeping = outside.clock.after(DRAFT_PAUSE, keep);
    });
  }
  swap.addEventListener('click', () => {
    const left = { now: texts(), before };
    begin(!isDraft, other);
    other = left;
  });
  go.addEventListener('click', () => void save());
  cross.addEventListener('click', leave);
  onBackdropClick(layer, leave);
  keepWords = keep;
  setShown(swap, draft !== undefined);
  begin(draft !== undefined, draft ?? other);
  document.body.append(layer);
  openModal(layer, { focus: inputs[0] ?? go, onEscape: leave });
}
