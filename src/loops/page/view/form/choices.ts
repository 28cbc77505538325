// The chat that feeds each pass, and the model of its own.
import { modelDisplayName, openLoopModelChooser } from '../../../../accounts/page/index.ts';
import { titleOf } from '../../../../conversations/actions/listing.ts';
import { chatState, convOf } from '../../../../conversations/page/index.ts';
import type { ConversationIndexEntry } from '../../../../conversations/records.ts';
import { kbCtxMenu } from '../../../../ui/page/index.ts';
import { workspaceState } from '../../../../workspaces/page/index.ts';
import type { LoopSettings } from '../../../records.ts';
import { part, placeOf } from '../parts.ts';
import type { LoopForm } from './state.ts';

const NO_CONTEXT = 'Sin contexto';
const UNTITLED = 'Chat';
const SEARCH = 'Buscar chats…';
const APP_MODEL = 'Modelo de la app';

/**
 * A chat that cannot be found and one without a title get the same name.
 */
const nameOf = (chat: ConversationIndexEntry | undefined) => (chat && titleOf(chat)) || UNTITLED;

/**
 * Sets the chat that feeds the loop. One that was deleted is let go. While not all chats are known, it may only be
 * missing.
 */
export function setContext(form: LoopForm, convId: string): void {
  // An id is dropped only when the chats are loaded, complete and without it. Until then it is
  // kept, and the button reads "Chat".
  const isKnown = Boolean(convOf(convId)) || !chatState._convsLoaded || chatState._convStorePartial;
  form.chosen.ctxConv = isKnown ? convId : '';
  part(form.element, '.loop-context').textContent = form.chosen.ctxConv ? nameOf(convOf(convId)) : NO_CONTEXT;
}

export function offerChats(form: LoopForm, event: MouseEvent): void {
  // Workspaces without a folder are left out, so the empty text is never a key. A chat without a
  // folder therefore finds no space below and gets no suffix.
  const spaces = new Map(workspaceState.WORKSPACES.flatMap(({ folder, name }) => (folder ? [[folder, name]] : [])));
  const items = chatState.conversations.map((chat) => {
    const space = spaces.get(chat.folder ?? '');
    return { label: nameOf(chat) + (space ? ` · ${space}` : ''), fn: () => setContext(form, chat.id) };
  });
  const { x, y } = placeOf(event);
  // The first entry clears the choice. Each of the others closes over its own chat id and goes
  // through setContext, which updates both the form's record and the button.
  kbCtxMenu(x, y, [{ label: NO_CONTEXT, fn: () => setContext(form, '') }, ...items], {
    filter: true,
    searchPh: SEARCH,
  });
}

/**
 * Null, undefined and the empty text all mean no model of its own: the form stores the empty text,
 * and the button names the app's model.
 */
export function setModel(form: LoopForm, model: LoopSettings['model']): void {
  form.chosen.model = model || '';
  part(form.element, '.loop-own-model').textContent = model ? modelDisplayName(model) : APP_MODEL;
}

export function offerModels(form: LoopForm, event: MouseEvent): void {
  const { x, y } = placeOf(event);
  // The chooser gets null, not the empty text, when nothing is chosen.
  openLoopModelChooser(x, y, form.chosen.model || null, (model) => setModel(form, model));
}
