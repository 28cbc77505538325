// The editor has no button to save: it saves while the user types, and at the latest when it closes.
import type { ModelId } from '../../../accounts/records.ts';
import { textOf } from '../../../base/json.ts';
import { $, showToast, t } from '../../../ui/page/index.ts';
import { addCard } from '../../operations/cards.ts';
import type { CardFields } from '../../records.ts';
import { kbRespAbiertas } from '../card/answer.ts';
import { kbImagesOfEl } from '../content/files.ts';
import { kbSyncEmbeds } from '../embeds/embed.ts';
import { outside, session } from '../outside.ts';
import { agentFields, isAgentGone, NO_AGENT, titleFromAgent } from './agents.ts';
import { kbHugeCheck, showIfEmpty } from './content-field.ts';
import { chosenPriority, refreshEditor, shownFields, storedFields } from './fields.ts';
import { editorState, type Fields, isEditing, openCard, openRecord } from './state.ts';
import { newTemplate } from './templates.ts';

const PAUSE_MS = 250;
const LONGEST_MS = 1000;

const RESCUED = 'Se había borrado mientras escribías: lo nuevo queda en una copia';

function cancelAutosave(): void {
  editorState._kbAutoT?.();
  Object.assign(editorState, { _kbAutoT: null, _kbAutoFirst: 0 });
}

/** What the user has changed since the record was last read or written. All else belongs to whoever wrote it. */
function changesTo(record: CardFields, shown: Fields): Partial<CardFields> {
  const before = editorState._kbEdFoto.shown;
  const isNew = (name: keyof Fields) => shown[name] !== before[name];
  const changes: Partial<CardFields> = {};
  if (isNew('agentConvId')) Object.assign(changes, agentFields(shown.agentConvId, editorState.home));
  else if (isAgentGone(textOf(record.agentConvId))) Object.assign(changes, NO_AGENT);
  if (isNew('title') || (!shown.title && isNew('agentConvId'))) {
    changes.title = shown.title || titleFromAgent(shown.agentConvId) || t('kbUntitled');
  }
  if (isNew('content')) Object.assign(changes, { content: shown.content, images: kbImagesOfEl($('kbEdContent')) });
  if (isNew('priority')) changes.priority = chosenPriority();
  if (isNew('model')) changes.model = shown.model as ModelId | '';
  return changes;
}

export function kbAutosaveNow(): void {
  cancelAutosave();
  const record = openRecord();
  if (!record) return;
  refreshEditor();
  const shown = shownFields();
  const { title, content } = editorState._kbEdFoto.shown;
  const changes = changesTo(record, shown);
  if (Object.keys(changes).length === 0) return;
  const card = openCard();
  if (card?.doneAnswer && (shown.content !== content || shown.title !== title)) {
    // It asks for something else now.
    delete card.doneAnswer;
    kbRespAbiertas.delete(card.id);
  }
  Object.assign(record, changes, { updatedAt: outside.clock.now() });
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
  Object.assign(record, editorState.home);
  // It gets all that is shown.
  editorState._kbEdFoto = { shown: {} as Fields, stored: storedFields(record) };
  showToast(RESCUED);
}

/** Saves before the editor lets go of what is open. */
export function saveForGood(): void {
  if (!isEditing()) return;
  if (!openRecord()) rescueTyping();
  kbAutosaveNow();
}
