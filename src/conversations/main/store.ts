// The store of all conversations, put together once, and its channels.
import type { Refusal } from '../../base/answer.ts';
import { textOf } from '../../base/json.ts';
import { pacing } from '../../base/main/pace.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { dataRoot } from '../../workspaces/main/index.ts';
import type { SentConversation } from '../channels.ts';
import { splitProofs } from '../proof-check.ts';
import { UNKNOWN_HISTORY } from '../record/history-changes.ts';
import type { ChatMessage, HistoryChanges } from '../records.ts';
import { searchChats } from '../search.ts';
import { waits } from '../waits.ts';
import { createChanges } from './changes.ts';
import { createLoader } from './loader.ts';
import type { WholeConversation } from './named-lists.ts';
import { createParts } from './parts.ts';
import type { ChatEdit, ChatThreads, PurgeFilter, StoredChats } from './ports.ts';
import { createTakeIn } from './take-in.ts';
import { createVerified } from './verified.ts';
import { createWriter } from './writer.ts';

export interface StorePorts {
  purgeFilter: PurgeFilter;
  threads: ChatThreads;
}

export interface ConversationStore extends StoredChats {
  /** The chats deleted in this run: a turn that still runs for one must not save a thread for it. */
  deadConvs: ReadonlySet<string>;
  /** All messages of a chat of which the page tells only what has changed; nothing when the store lacks the older list. */
  messagesSince(id: string, changes: HistoryChanges): ChatMessage[] | undefined;
  /** The title of a chat; empty for one that is unknown or has none. */
  titleOf(id: string): string;
  /** Whether every change until now is written. Unlike `convFlushedRef`, it does not wait for saves to cease. */
  caughtUp(): Promise<boolean>;
  /**
   * Keeps what is unsaved before a quit. True when nothing would be lost by ending now: every change is written, or
   * waits in the profile for the next start. It may be asked again at any time.
   */
  keepUnsaved(): Promise<boolean>;
  register(): void;
}

function openStore(context: MainContext, ports: StorePorts, convFile: string, deadConvs: Set<string>) {
  const parts = createParts(context, convFile);
  const changes = createChanges(parts, ports.threads, deadConvs);
  const writer = createWriter(parts, ports.purgeFilter, createTakeIn(parts, changes));
  context.services.clock.every(waits.lookAgain, () => void writer.lookWhenIdle());
  return {
    ...parts,
    writer,
    changes,
    loader: createLoader(parts, writer),
    verified: createVerified(parts, writer, changes),
  };
}

type OpenStore = ReturnType<typeof openStore>;

async function editEach({ context, state, encoder, writer, changes }: OpenStore, edit: ChatEdit): Promise<number> {
  const pause = pacing(context.services.clock);
  const chats = state.convFull;
  let sum = 0;
  for (const listed of chats) {
    // A save during a pause may have put another record in its place.
    const chat = state.convFull === chats ? listed : changes.find(listed.id);
    const count = chat ? encoder.edit(chat, edit) : 0;
    if (count > 0) writer.markChanged();
    sum += count;
    await pause();
  }
  return sum;
}

function registerChannels({ registry, services }: MainContext, open: () => OpenStore): void {
  function loaded(): OpenStore {
    open().loader.loadNow();
    return open();
  }

  /** Saves a patch once it holds all messages: nothing looks at it before. */
  function completed<Sent extends SentConversation, Result>(
    sent: Sent,
    save: (patch: WholeConversation<Sent>) => Result,
  ): Result | Refusal {
    const patch = open().lists.complete(sent);
    return patch ? save(patch) : { ok: false, error: UNKNOWN_HISTORY };
  }

  function unverified(change: (store: OpenStore) => void): { ok: true } {
    change(loaded());
    open().writer.writeConvFull();
    return { ok: true };
  }

  registry.handle('conv:load', () => open().loader.cargaConversaciones());
  registry.handle('conv:store-state', () => ({ partial: open().state.isPartial }));
  registry.handle('conv:get', (id, listName) => {
    const { changes, lists } = loaded();
    const messages = changes.find(id)?.messages ?? [];
    if (listName) lists.remember(id, listName, messages);
    return messages;
  });
  registry.handle('conv:newest', (id, count) => loaded().changes.find(id)?.messages?.slice(-count) ?? []);
  registry.handle('conv:search', (query) => searchChats(loaded().state.convFull, query, pacing(services.clock)));

  registry.handle('conv:upsert', (sent) =>
    completed(sent, (patch) => unverified(({ changes }) => changes.upsert(splitProofs(patch).patch))),
  );
  registry.handle('conv:delete', (id) => unverified(({ changes }) => changes.deleteChat(id).keep()));
  registry.handle('conv:delete-folder', (folder) => unverified(({ changes }) => changes.deleteFolder(folder).keep()));

  registry.handle('conv:upsert-sync', (sent, options) => {
    const { lists, verified } = loaded();
    return verified.upsertSync(sent, options?.webCheckpoint === true, lists.complete);
  });
  registry.handle('conv:delete-sync', (id) => loaded().verified.deleteSync(id));
  registry.handle('conv:save-meta', (index) => loaded().verified.saveMeta(index));
  registry.handle('conv:exists-sync', (id) => open().verified.existsSync(id));
  registry.handle('conv:lines-on-disk', (keys) => open().verified.linesOnDisk(keys));
}

/** Makes the one owner of every conversation. It may be created before the data root is known, and waits to be used. */
export function createConversationStore(context: MainContext, ports: StorePorts): ConversationStore {
  const deadConvs = new Set<string>();
  let store: OpenStore | undefined;

  function open(): OpenStore {
    if (store) return store;
    if (!dataRoot.convFile) throw new Error('The data root is not set');
    store = openStore(context, ports, dataRoot.convFile, deadConvs);
    return store;
  }

  return {
    deadConvs,
    register: () => registerChannels(context, open),
    async loadWithoutPage() {
      if (dataRoot.convFile) await open().loader.load();
    },
    isLoaded: () => store?.state._convCargado ?? false,
    isReadOnly: () => Boolean(store?.state.isUnread || store?.state.isPartial),
    editEach: async (edit) => (store ? editEach(store, edit) : 0),
    writeConvFull() {
      if (!dataRoot.convFile) return;
      open().loader.loadNow();
      open().writer.writeConvFull();
    },
    caughtUp: async () => store?.writer.caughtUp() ?? true,
    keepUnsaved: async () => store?.writer.keepUnsaved() ?? true,
    titleOf: (id) => textOf(store?.changes.find(id)?.title),
    messagesSince: (id, changes) => store?.lists.messagesOf(id, changes),
    convFlushedRef: async () => store?.writer.convFlushedRef(),
    convWriteFailed: () => store?.writer.convWriteFailed() ?? false,
  };
}
