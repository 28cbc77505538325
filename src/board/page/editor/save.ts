// The editor has no button to save: it saves while the user types, and at the latest when it closes.
import type { ModelId } from '../../../accounts/records.ts';
import { $, showToast, t } from '../../../ui/page/index.ts';
import { addCard } from '../../operations/cards.ts';
import { kbRespAbiertas } from '../card/index.ts';
import { kbImagesOfEl } from '../content/index.ts';
import { kbSyncEmbeds } from '../embeds/index.ts';
import { outside, session } from '../outside.ts';
import { agentFields, titleFromAgent } from './agents.ts';
import { kbHugeCheck, showIfEmpty } from './content-field.ts';
import { chosenPriority, refreshEditor, shownFields, storedFields } from './fields.ts';
import { editorState, isEditing, openCard, openRecord } from './state.ts';
import { newTemplate } from './templates.ts';

const PAUSE_MS = 250;
const LONGEST_MS = 1000;

const RESCUED = 'Se había borrado mientras escribías: lo nuevo queda en una copia';

function cancelAutosave(): void {
  editorState._kbAutoT?.();
  Object.assign(editorState, { _kbAutoT: null, _kbAutoFirst: 0 });
}

export function kbAutosaveNow(): void {
  cancelAutosave();
  const record = openRecord();
  if (!record) return;
  refreshEditor();
  const shown = shownFields();
  const { _kbEdFoto } = editorState;
  const card = openCard();
  if (card?.doneAnswer && (shown.content !== _kbEdFoto.shown.content || shown.title !== _kbEdFoto.shown.title)) {
    // It asks for something else now.
    delete card.doneAnswer;
    kbRespAbiertas.delete(card.id);
  }
  Object.assign(record, agentFields(shown.agentConvId), {
    title: shown.title || titleFromAgent(shown.agentConvId) || t('kbUntitled'),
    content: shown.content,
    priority: chosenPriority(),
    model: shown.model as ModelId | '',
    images: kbImagesOfEl($('kbEdContent')),
    updatedAt: outside.clock.now(),
  });
  editorState._kbEdFoto = { shown, stored: storedFields(record) };
  kbHugeCheck($('kbEdContent'), shown.content.length);
  showIfEmpty($('kbEdContent'));

  const { state } = session;
  if (state._kbUndoUser) Object.assign(state, { _kbUndoAt: 0, _kbUndoUser: false });
  session.saveKanbanTyping();
  if (card) kbSyncEmbeds();
}

/** Puts what was typed a moment ago into the board now. */
export function saveTyped(): void {
  if (editorState._kbAutoT) kbAutosaveNow();
}

/** Plans the save of a word: at the first pause in the typing, and at the latest after a second. */
export function kbAutosaveDebounced(): void {
  const { clock } = outside;
  const now = clock.now();
  editorState._kbAutoFirst ||= now;
  editorState._kbAutoT?.();
  if (now - editorState._kbAutoFirst >= LONGEST_MS) kbAutosaveNow();
  else editorState._kbAutoT = clock.after(PAUSE_MS, kbAutosaveNow);
}

/** Puts what was typed into a new record when the open one was deleted elsewhere: it is nowhere else. */
function rescueTyping(): void {
  const { _kbEdFoto, _kbTplId } = editorState;
  const { title, content } = shownFields();
  if (title === _kbEdFoto.shown.title && content === _kbEdFoto.shown.content) return;
  const record = _kbTplId === null ? addCard(session.live.KB, '', outside.clock)?.card : newTemplate();
  if (!record) return;
  editorState[_kbTplId === null ? '_kbEditId' : '_kbTplId'] = record.id;
  _kbEdFoto.stored = storedFields(record);
  showToast(RESCUED);
}

/** Saves before the editor lets go of what is open. */
export function saveForGood(): void {
  if (!isEditing()) return;
  if (!openRecord()) rescueTyping();
  kbAutosaveNow();
}
