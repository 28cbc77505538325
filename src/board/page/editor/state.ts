import type { Cancel } from '../../../base/clock.ts';
import { kbCardAnywhere } from '../../live/general.ts';
import type { CardFields, CardTemplate, KanbanCard } from '../../records.ts';
import { session } from '../outside.ts';

/** What the user sets in the dialog, as texts. */
export type Fields = Record<'title' | 'content' | 'agentConvId' | 'model' | 'priority', string>;

export const editorState = {
  /** The card that is open, else the template. */
  _kbEditId: null as string | null,
  _kbTplId: null as string | null,
  /** What the record held when it was last read or written, and what the dialog showed for that. */
  _kbEdFoto: { stored: {} as Fields, shown: {} as Fields },
  /** The workspace that the record had at its opening. It goes back there when an agent is chosen and taken away again. */
  home: { workspaceId: '', workspaceName: '' },
  /** The save that waits for a pause in the typing, and the time of the first word that is not saved. */
  _kbAutoT: null as Cancel | null,
  _kbAutoFirst: 0,
};

/** The ids of what is open. */
export const recordsOpen = () => [editorState._kbEditId, editorState._kbTplId];

/** Whether a card or a template is open, and not only to be read. */
export const isEditing = () => editorState._kbEditId !== null || editorState._kbTplId !== null;

export const openCard = (): KanbanCard | undefined =>
  editorState._kbEditId === null ? undefined : kbCardAnywhere(session.live.KB, editorState._kbEditId);

const openTemplate = (): CardTemplate | undefined =>
  session.live.KB.templates.find(({ id }) => id === editorState._kbTplId);

/** The card or the template that is open. Undefined also when it was deleted meanwhile. */
export const openRecord = (): (CardFields & { id: string }) | undefined => openCard() ?? openTemplate();
