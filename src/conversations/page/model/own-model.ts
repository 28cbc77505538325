// What an agent runs on by its user's will, whatever a card has lent it.
import type { ModelId } from '../../../accounts/records.ts';
import { parseJsonList } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import { outside } from '../panels/outside.ts';
import type { ChatPanel } from '../panels/panel.ts';
import { chatState } from '../panels/state.ts';

/**
 * The key of the chats for which the user has chosen the application's model. One without a stored model may have that
 * choice or none at all; only a choice beats a card.
 */
export const APP_MODEL_CHATS_KEY = 'agentesModeloApp';

/** The agent's own model, which is stored with the chat; null for the application's. */
export const ownModel = (panel: ChatPanel): ModelId | null =>
  (panel._modeloDeTarjeta ? panel._modeloPropio : panel.model) || null;

/** Whether the chat's user chose the application's model; `poner` records or clears that choice. */
export function agenteConModeloDeLaApp(convId: string | null, poner?: boolean): boolean {
  if (!convId) return false;
  const stored = parseJsonList(readStored(outside.storage, APP_MODEL_CHATS_KEY)) ?? [];
  if (poner === undefined) return stored.includes(convId);

  const { conversations, _convsLoaded, _convStorePartial } = chatState;
  const existing = _convsLoaded && !_convStorePartial ? new Set<unknown>(conversations.map(({ id }) => id)) : undefined;
  const others = stored.filter((id) => id !== convId && (existing?.has(id) ?? true));
  writeStored(outside.storage, APP_MODEL_CHATS_KEY, JSON.stringify(poner ? [...others, convId] : others));
  return poner;
}

/** Records a choice of the application's model, which waits on the panel until its chat has an id. */
export function recordPendingChoice(panel: ChatPanel): void {
  if (!panel.convId || panel._modeloAppPendiente === undefined) return;
  agenteConModeloDeLaApp(panel.convId, panel._modeloAppPendiente);
  panel._modeloAppPendiente = undefined;
}
