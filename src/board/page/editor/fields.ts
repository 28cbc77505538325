// What the dialog shows of a record, field by field.
import { textOf } from '../../../base/json.ts';
import type { CardPriority } from '../../../conversations/card-fields.ts';
import { $, t } from '../../../ui/page/index.ts';
import type { CardFields } from '../../records.ts';
import { kbSerializedContent } from '../content/stored.ts';
import { session } from '../outside.ts';
import { fillContent } from './content-field.ts';
import { chosenAgent, chosenModel, setKbAgent, setKbModel } from './pickers.ts';
import { editorState, type Fields, openRecord } from './state.ts';

export function setKbPrio(priority: string): void {
  $('kbEditor').dataset.prio = priority;
  for (const button of $('kbEdSeg').querySelectorAll('button')) {
    const isChosen = button.dataset.p === priority;
    button.classList.toggle('on', isChosen);
    button.ariaPressed = String(isChosen);
  }
}

export const chosenPriority = () => ($('kbEditor').dataset.prio ?? 'none') as CardPriority;

const FIELDS: { [Name in keyof Fields]: { read(): string; fill(stored: string): void } } = {
  title: {
    read: () => $<HTMLInputElement>('kbEdTitle').value.trim(),
    fill(stored) {
      $<HTMLInputElement>('kbEdTitle').value = stored === t('kbUntitled') ? '' : stored;
    },
  },
  content: {
    read: () => kbSerializedContent($('kbEdContent')),
    fill: (stored) => fillContent($('kbEdContent'), stored),
  },
  agentConvId: { read: chosenAgent, fill: setKbAgent },
  model: { read: chosenModel, fill: setKbModel },
  priority: { read: chosenPriority, fill: (stored) => setKbPrio(stored || 'none') },
};

const NAMES = Object.keys(FIELDS) as (keyof Fields)[];

const mapFields = (value: (name: keyof Fields) => string) =>
  Object.fromEntries(NAMES.map((name) => [name, value(name)])) as Fields;

export const shownFields = (): Fields => mapFields((name) => FIELDS[name].read());

export const storedFields = (record: CardFields): Fields => mapFields((name) => textOf(record[name]));

/**
 * Brings in what was written elsewhere since the record was last read. A field in which the user has changed something
 * stays as it is.
 */
export function refreshEditor(): void {
  const record = openRecord();
  if (!record) return;
  const { stored, shown } = editorState._kbEdFoto;
  const now = storedFields(record);
  for (const name of NAMES) {
    if (now[name] === stored[name]) continue;
    if (FIELDS[name].read() === shown[name]) {
      FIELDS[name].fill(now[name]);
      shown[name] = FIELDS[name].read();
    } else {
      // The next save writes over it, and keeps it in Undo.
      session.state._kbUndoUser = true;
    }
    stored[name] = now[name];
  }
}

/** Fills the dialog at its opening. */
export function fillEditor(record: CardFields): void {
  const stored = storedFields(record);
  for (const name of NAMES) FIELDS[name].fill(stored[name]);
  // Read as every save reads it, so that a record which is left alone compares equal.
  editorState._kbEdFoto = { stored, shown: shownFields() };
  editorState.home = { workspaceId: textOf(record.workspaceId), workspaceName: textOf(record.workspaceName) };
}
