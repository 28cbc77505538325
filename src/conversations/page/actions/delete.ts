import { type Answer, attempt, attemptAsync } from '../../../base/answer.ts';
import { killTurnsForConvs } from '../../../turns/page/index.ts';
import { persistWs } from '../../../workspaces/page/index.ts';
import { saveConversations } from '../chat-index.ts';
import { allLivePanels, chatIdOf } from '../live-panels.ts';
import { outside } from '../outside.ts';
import { cancelLoad, clearPanel, closePanel } from '../record/index.ts';
import { chatState } from '../state.ts';
import { buildHistory } from './history-rows.ts';
import { confirmSaved } from './notices.ts';

const NOT_ERASED = '⚠ No he podido guardar el borrado — lo eliminado puede reaparecer al reiniciar';

async function eraseFromStore(convIds: string[]): Promise<Answer | undefined> {
  const { api } = outside;
  if (chatState._convsLoaded) {
    for (const id of convIds) void attemptAsync(() => api.convDelete(id));
    return saveConversations();
  }
  // An index that never arrived cannot be saved, but a delete that names its chat touches no other.
  const answers = await Promise.all(convIds.map((id) => attemptAsync(() => api.convDeleteSync(id))));
  return answers.every((answer) => answer?.ok) ? { ok: true } : undefined;
}

/** For good, from the index, the store and every turn. Their panels in view are left to the caller. */
export function eraseChats(convIds: ReadonlySet<string>): void {
  chatState.conversations = chatState.conversations.filter(({ id }) => !convIds.has(id));
  attempt(() => outside.turns.clearTokenWaitFor(convIds));
  killTurnsForConvs(convIds);
  void confirmSaved(eraseFromStore([...convIds]), NOT_ERASED);
  buildHistory();
}

/** `panels` says what becomes of those in view that show one of the chats; the last one never closes. */
export function deleteChats(convIds: ReadonlySet<string>, panels: 'close' | 'clear'): void {
  if (convIds.size === 0) return;
  const isGone = (id: string | null | undefined) => Boolean(id && convIds.has(id));
  eraseChats(convIds);
  for (const panel of chatState.panels.filter((panel) => isGone(chatIdOf(panel)))) {
    if (panels === 'close' && chatState.panels.length > 1) closePanel(panel);
    else clearPanel(panel);
  }
  for (const panel of allLivePanels()) if (isGone(panel._layoutConvId)) cancelLoad(panel);
  persistWs({ allowBlank: true });
}
