import { openFindInKbCard } from '../../../chat/page/find/index.ts';
import type { CardSnapshot } from '../../../conversations/card-fields.ts';
import { addView, hideView, showView } from '../../../conversations/page/index.ts';
import { $ } from '../../../ui/page/index.ts';
import { kbCardAnywhere } from '../../live/general.ts';
import { htmlOfText } from '../../live/html.ts';
import type { CardFields } from '../../records.ts';
import { openEmbedsIn } from '../embeds/embed.ts';
import { sanitizeCardHtml } from '../embeds/sanitize.ts';
import { session } from '../outside.ts';
import { undoOnBoard } from '../undo.ts';
import { repaintIfShown } from '../view/paint.ts';
import { cardElements } from '../view/shown.ts';
import { fillContent } from './content-field.ts';
import { buildKbEditor } from './dialog.ts';
import { fillEditor, setKbPrio } from './fields.ts';
import { setKbModel, startPickers } from './pickers.ts';
import { kbAutosaveNow, saveForGood } from './save.ts';
import { editorState, isEditing } from './state.ts';
import { newTemplate } from './templates.ts';
import { listenToDialog } from './wiring.ts';

const EDITOR = 'card';

/** The id of the card or the button on the board that had the focus, and gets it back. */
let openedFrom = '';

function letGo(): void {
  try {
    saveForGood();
  } finally {
    Object.assign(editorState, { _kbEditId: null, _kbTplId: null });
    session.kbFlushDisk();
    repaintIfShown();
  }
}

export function closeKbEditor(): void {
  hideView(EDITOR);
  const opener = cardElements().get(openedFrom) ?? document.getElementById(openedFrom);
  opener?.focus({ preventScroll: true });
}

/** Makes a new dialog. What is open is saved first. */
function freshDialog(isReadOnly: boolean): HTMLElement {
  const focused = document.activeElement?.closest<HTMLElement>('.kb-card, .kb-bar button');
  hideView(EDITOR);
  openedFrom = focused?.dataset.id ?? focused?.id ?? '';
  const dialog = buildKbEditor();
  listenToDialog(dialog, isReadOnly, closeKbEditor);
  return dialog;
}

function edit(record: CardFields): void {
  startPickers(kbAutosaveNow);
  fillEditor(record);
  session.state._kbUndoUser = true;
  showView(EDITOR);
}

export function openKbEditor(cardId: string): void {
  const card = kbCardAnywhere(session.live.KB, cardId);
  if (!card) return;
  // A second double click must not take away what is being typed.
  if (editorState._kbEditId !== cardId) {
    freshDialog(false);
    editorState._kbEditId = cardId;
    edit(card);
  }
  $('kbEdContent').focus();
}

/** Opens a template, or with null a new one. */
export function openKbTplEditor(templateId: string | null): void {
  freshDialog(false);
  const template = session.live.KB.templates.find(({ id }) => id === templateId) ?? newTemplate();
  editorState._kbTplId = template.id;
  edit(template);
  $('kbEdTitle').focus();
}

/** Makes the dialog one to read: nothing can be changed, and nothing is ever saved. */
function kbEdModoLectura(dialog: HTMLElement): void {
  dialog.classList.add('kb-ed-solo-lectura');
  $('kbEdContent').contentEditable = 'false';
  $<HTMLInputElement>('kbEdTitle').readOnly = true;
  for (const control of dialog.querySelectorAll<HTMLInputElement>('#kbEdSeg button, .kb-pick input')) {
    control.disabled = true;
  }
}

/** Shows a card that is no more. `esHtml`: its content is a card's, else plain text. */
function openKbEditorSoloLectura(record: Partial<CardSnapshot> | null | undefined, esHtml: boolean): void {
  if (!record) return;
  const dialog = freshDialog(true);
  const { title = '', content = '', agentTitle = '', priority } = record;
  $<HTMLInputElement>('kbEdTitle').value = title;
  setKbModel('');
  $<HTMLInputElement>('kbAgentSearch').value = agentTitle;
  fillContent($('kbEdContent'), esHtml ? sanitizeCardHtml(content) : htmlOfText(content));
  setKbPrio(priority || 'none');
  kbEdModoLectura(dialog);
  showView(EDITOR);
}

function saveAtFocusLoss(): void {
  if (!isEditing() || !(editorState._kbAutoT || session.state._kbDiskT)) return;
  kbAutosaveNow();
  session.kbFlushDisk();
}

export function startEditor(): void {
  openEmbedsIn({ openKbEditor, openKbEditorSoloLectura });
  addView({
    name: EDITOR,
    level: 'card',
    element: () => $('kbEditor'),
    onHide: letGo,
    find: openFindInKbCard,
    undo: undoOnBoard,
  });
  // Heard also when the focus moves from one field to another.
  window.addEventListener('blur', saveAtFocusLoss, true);
}
