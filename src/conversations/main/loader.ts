import { attempt } from '../../base/answer.ts';
import { parseJsonList } from '../../base/json.ts';
import { clearConvMove, dataRoot, rebaseText, rootIsThere } from '../../workspaces/main/index.ts';
import { lightConv } from '../index-entry.ts';
import { isChat } from '../merge.ts';
import { foldTwins } from '../merge-lists.ts';
import type { ConversationIndexEntry } from '../records.ts';
import type { StoreParts } from './parts.ts';
import type { Writer } from './writer.ts';

export function createLoader(parts: StoreParts, writer: Writer) {
  const { context, state, file, copies, deleted, encoder, notices, checkpoints, unsaved } = parts;
  let isTried = false;

  /** Loads the file in one go, so that no change slips in between. False when it takes longer, or cannot be read. */
  function loadAtOnce(): boolean {
    const stored = rootIsThere(context) ? file.load() : null;
    if (stored === null) return false;
    const text = rebaseText(stored ?? '[]');
    const list = parseJsonList(text);
    if (!list) return false;
    const chats = list.filter(isChat);
    file.loadedAs(chats);
    deleted.takeIn();
    state.convFull = foldTwins(chats).filter((chat) => !deleted.isDeleted(chat));
    state.strays = list.filter((element) => !isChat(element));
    state._convCargado = true;
    state.rebaseUnwritten = text !== (stored ?? '[]');
    // What waits in the profile, or was left beside the file, may hold old paths too.
    if (!state.rebaseUnwritten && !unsaved.isWaiting() && !copies.isWaiting()) clearConvMove(context);
    if (state.rebaseUnwritten || state.convFull.length < chats.length) writer.writeConvFull();
    return true;
  }

  /**
   * Loads the file once, before the first use of the list. One that fails here is read, and joined to the list, later.
   */
  function loadNow(): void {
    if (isTried) return;
    isTried = true;
    if (attempt(loadAtOnce)) return;
    file.forget();
    state.isPartial = true;
    void writer.look();
  }

  /** Loads the file anew, once the page has the state of an export copy, which the paths in the chats must follow. */
  function loadAgain(): void {
    encoder.clear();
    Object.assign(state, { convFull: [], strays: [], rebaseUnwritten: false });
    file.forget();
    isTried = false;
    loadNow();
  }

  return {
    loadNow,

    async load(): Promise<void> {
      loadNow();
      await writer.look();
    },

    async cargaConversaciones(): Promise<ConversationIndexEntry[]> {
      const isReload = isTried;
      checkpoints?.invalidate();
      notices.pageArrived();
      loadNow();
      await writer.look();
      if (isReload && dataRoot.zuvRootMovedConv && writer.isSettled()) {
        loadAgain();
        await writer.look();
      }
      // A later answer may cross an index that its page is saving, and which lacks what is new in it.
      if (!state.indexSent) for (const { id } of state.convFull) state.listed.add(id);
      state.indexSent = true;
      return state.convFull.map(lightConv);
    },
  };
}
