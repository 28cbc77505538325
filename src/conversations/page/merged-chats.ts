// Follows changes of the chats' file by another program, on a second computer for one: the store has merged both.
import { attemptAsync } from '../../base/answer.ts';
import { showToast } from '../../ui/page/index.ts';
import type { MergedChats } from '../channels.ts';
import { mergedIndex } from '../record/merged-index.ts';
import type { ConversationIndexEntry } from '../records.ts';
import { waits } from '../waits.ts';
import { buildHistory } from './actions/history-rows.ts';
import { updateModelPill } from './model/pill.ts';
import { updatePlaceholder } from './panel-name.ts';
import { convOf } from './panels/chat-index.ts';
import { allLivePanels } from './panels/live-panels.ts';
import { outside } from './panels/outside.ts';
import type { ChatPanel } from './panels/panel.ts';
import { chatState } from './panels/state.ts';
import { isStoreUpToDate, readUpToDate } from './panels/store-calls.ts';
import { catchUp } from './record/catch-up.ts';
import { isAtWork } from './record/holders.ts';
import { isUnsaved } from './record/persist.ts';

const FORKED = 'Un chat siguió en dos sitios a la vez: el historial guarda las dos versiones.';

const isAhead = (panel: ChatPanel) => isAtWork(panel) || isUnsaved(panel);

function followEntry(panel: ChatPanel): void {
  const entry = convOf(panel.convId);
  if (entry && !isAhead(panel) && !panel._modeloDeTarjeta && (entry.model || null) !== panel.model) {
    panel.model = entry.model || null;
    updateModelPill(panel);
  }
  updatePlaceholder(panel);
}

function takeOver(index: ConversationIndexEntry[], isPartial: boolean): void {
  const panels = allLivePanels().filter(({ convId }) => convId);
  const titles = new Map(panels.map((panel) => [panel, convOf(panel.convId)?.title]));
  const ahead = new Set(panels.filter(isAhead).map(({ convId }) => convId));
  const { conversations, deletedConvs } = chatState;
  chatState.conversations = mergedIndex(conversations, index, {
    isDeleted: (id) => deletedConvs.has(id),
    isAhead: (id) => ahead.has(id),
    isPartial,
  });
  Object.assign(chatState, { _convsLoaded: true, _convStorePartial: isPartial });
  for (const panel of panels) {
    // Deleted elsewhere: should the user go on in it, it comes back under its name.
    if (!convOf(panel.convId)) panel._pendingTitle ||= titles.get(panel);
    followEntry(panel);
  }
  buildHistory();
  outside.managerView.scheduleRenderZuvBoard();
}

async function follow({ index, changed, forked }: MergedChats): Promise<void> {
  const { api } = outside;
  const isNews = forked.some((id) => !convOf(id));
  catchUp(changed);
  if (isStoreUpToDate() && !chatState._convStorePartial) {
    takeOver(index, false);
  } else {
    // That index may lack what this page was just saving.
    const read = () => Promise.all([api.convLoad(), api.convStoreState()]);
    const [current, store] = (await attemptAsync(() => readUpToDate(read))) ?? [];
    if (Array.isArray(current)) takeOver(current, store?.partial !== false);
  }
  if (isNews) showToast(FORKED, waits.storeNotice);
}

export function followMergedChats(): void {
  outside.api.onChatsMerged((merged) => void follow(merged));
}
