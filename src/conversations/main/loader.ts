// The loader fails closed: a file that it cannot take whole is never replaced by what memory holds.
import { attempt, attemptAsync, codeOf, messageOf } from '../../base/answer.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import { clearConvMove, dataRoot, rebaseText } from '../../workspaces/main/index.ts';
import { lightConv } from '../index-entry.ts';
import { isChat } from '../merge.ts';
import type { ConversationIndexEntry } from '../records.ts';
import { parseStore } from '../repair.ts';
import type { StoreParts } from './parts.ts';
import { CONV_MAX } from './store-file.ts';
import type { Writer } from './writer.ts';

const REPAIR_DROPS_LESS_THAN = 64 * KiB;

export function createLoader({ context, state, file, encoder, notices, checkpoints }: StoreParts, writer: Writer) {
  const vistaConvs = () => state.convFull.map(lightConv);

  function convReadOnly(why: string): void {
    state.convStoreReadOnly = true;
    notices.readOnly(why);
  }

  function storeRepair(dropped: string): void {
    const size = Buffer.byteLength(dropped);
    if (!attempt(() => file.copyAside('corrupt'))) convReadOnly('the original could not be backed up before repair');
    else if (size < REPAIR_DROPS_LESS_THAN) writer.writeConvFull();
    else convReadOnly(`the repair discarded ${Math.round(size / KiB)} KB — too much to adopt on disk`);
  }

  function adopt(stored: string): void {
    const text = rebaseText(stored);
    state.rebaseUnwritten = text !== stored;
    if (!state.rebaseUnwritten) clearConvMove(context);
    const parsed = parseStore(text);
    if (!parsed) {
      convReadOnly('conversations.json could not be parsed or repaired');
      return;
    }
    state.convFull = parsed.list.filter(isChat);
    state.strays = parsed.list.filter((element) => !isChat(element));
    state._convCargado = true;
    if (parsed.dropped !== undefined) storeRepair(parsed.dropped);
    else if (state.rebaseUnwritten) writer.writeConvFull();
    else file.loadedAs(state.convFull);
  }

  /** In one go, so that no change can slip in between the read and the new list. */
  function readFile(): void {
    Object.assign(state, { convFull: [], strays: [], convStoreReadOnly: false, unwritten: false });
    encoder.clear();
    checkpoints?.invalidate();
    try {
      const found = file.load() ?? '[]';
      if (typeof found === 'string') adopt(found);
      else
        convReadOnly(
          `conversations.json is ${Math.round(found.size / MiB)} MB, over the ${CONV_MAX / MiB} MB safety cap`,
        );
    } catch (failure) {
      convReadOnly(`conversations.json could not be read (${codeOf(failure) ?? messageOf(failure)})`);
    }
  }

  const isUntried = () => !state._convCargado && !state.convStoreReadOnly;

  async function reload(): Promise<void> {
    checkpoints?.invalidate();
    if (state.convStoreReadOnly) return readFile();
    const unchanged = (await attemptAsync(file.isUnchanged)) ?? file.hasKnownStamp();
    if (!unchanged) writer.rescueLastWrite();
    if (state.unwritten) writer.writeConvFull();
    else if (!unchanged || dataRoot.zuvRootMovedConv) readFile();
  }

  return {
    /** Comes before every use of the list, or a write would put a nearly empty one in the place of the stored chats. */
    loadWithoutPage(): void {
      if (!isUntried()) return;
      readFile();
      state._convPorMain = state._convCargado;
    },

    async cargaConversaciones(): Promise<ConversationIndexEntry[]> {
      const takesOver = state._convPorMain;
      state._convPorMain = false;
      notices.pageArrived({ repeat: takesOver });
      if (isUntried()) readFile();
      else if (!takesOver) await writer.inTurn(reload);
      else if (writer.convWriteFailed()) writer.writeConvFull();
      state.indexSent = true;
      return vistaConvs();
    },
  };
}
