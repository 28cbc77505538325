// Installations that share chats through the service in memory: the real client, passes and merge, over chats in memory.
//
//   const ana = openSharer(service.join('ana@example.org'));
//   ana.write('c1', 'Hola');  await ana.share('c1', 'bea@example.org');  await ana.pass();
//   ana.disk.writesLeft = 2;  await ana.pass();                  // killed at the second write from now on
//   const again = openSharer(person, ana.disk);                  // its next start, with what had reached the disk
import { systemClock } from '../src/base/clock.ts';
import { randomHex, timedId } from '../src/base/ids.ts';
import { createApi } from '../src/bridge/api.ts';
import type { ChatMessage, ConversationIndexEntry } from '../src/conversations/records.ts';
import { chooseAlong } from '../src/sharing/chats/choice.ts';
import { hidingPaths } from '../src/sharing/chats/local-paths.ts';
import { createShareable, nameMessages, regainNames } from '../src/sharing/chats/messages.ts';
import { contextOf, type OwnWords } from '../src/sharing/chats/owner-context.ts';
import { createChatPasses } from '../src/sharing/chats/passes.ts';
import type { ChatsAtHand } from '../src/sharing/chats/ports.ts';
import { createShareService, register } from '../src/sharing/main/index.ts';
import { readTitle } from '../src/sharing/received.ts';
import type { Along } from '../src/sharing/records.ts';
import { openShareBook } from '../src/sharing/share-book.ts';
import { testContext } from './context.ts';
import { memoryStorage } from './runner.ts';
import type { SharePerson } from './share-service.ts';

type Shown = Omit<ConversationIndexEntry, 'state'>;
type StoredChat = Shown & { messages: ChatMessage[] };

export const newDisk = () => ({
  storage: memoryStorage(),
  /** The JSON text of each chat. */
  chats: new Map<string, string>(),
  writesLeft: Number.POSITIVE_INFINITY,
});

export function openSharer(person: SharePerson, disk = newDisk()) {
  disk.writesLeft = Number.POSITIVE_INFINITY;
  const context = testContext({ services: person.services });
  const { clock, services } = context;
  register(context, createShareService(context));
  let die = () => {};
  const death = new Promise<void>((resolve) => {
    die = resolve;
  });
  let isDead = false;

  /** The dead write nothing, and hear no answer. */
  function onDisk<T>(write: () => T): T {
    isDead ||= disk.writesLeft-- <= 0;
    if (!isDead) return write();
    die();
    throw new Error('Killed');
  }

  const alive = async <T>(answer: Promise<T>) => {
    const value = await answer;
    return isDead ? new Promise<never>(() => {}) : value;
  };
  const api = createApi(
    {
      arguments: [],
      invoke: (channel, args) => alive(isDead ? new Promise(() => {}) : context.invoke(channel, ...args)),
      send() {},
      call() {},
      listen() {},
    },
    systemClock,
  );
  const storage = {
    ...disk.storage,
    setItem: (key: string, text: string) => onDisk(() => disk.storage.setItem(key, text)),
  };
  const book = openShareBook(storage, clock);
  const open = [...disk.chats].map(([id, text]): [string, StoredChat] => [id, JSON.parse(text)]);
  const chats = new Map(open);
  const busy = new Set<string>();
  const told: string[] = [];
  const _noLocalPaths = hidingPaths([services.folders.home]);
  const shareableMsgs = createShareable(_noLocalPaths, clock);

  function save(convId: string): boolean {
    const text = JSON.stringify(chats.get(convId));
    onDisk(() => disk.chats.set(convId, text));
    return true;
  }

  const chatOf = (convId: string): StoredChat => {
    const chat = chats.get(convId) ?? { id: convId, title: convId, titleCustom: true, updatedAt: 0, messages: [] };
    chats.set(convId, chat);
    return chat;
  };

  const atHand: ChatsAtHand = {
    isIndexWhole: () => sharer.isIndexWhole,
    titleOf: (convId) => (sharer.isIndexWhole ? chats.get(convId)?.title : undefined),
    changedAt: (convId) => chats.get(convId)?.updatedAt ?? 0,
    isAtWork: (convId) => busy.has(convId),
    async read(convId, theirs) {
      sharer.reads++;
      if (busy.has(convId)) return undefined;
      const { messages } = chatOf(convId);
      if (regainNames(messages, theirs, _noLocalPaths)) save(convId);
      // Those of a closed chat are read anew each time.
      return sharer.closed.has(convId) ? structuredClone(messages) : messages;
    },
    async shareable(convId) {
      const { messages } = chatOf(convId);
      if (nameMessages(messages, clock)) save(convId);
      return shareableMsgs(messages);
    },
    async takeIn(convId, messages) {
      if (busy.has(convId)) return false;
      const chat = chatOf(convId);
      chat.messages.push(...messages);
      chat.updatedAt++;
      return save(convId);
    },
    followTitle(convId, title) {
      chatOf(convId).title = title;
      save(convId);
    },
    async add(chat, messages) {
      chats.set(chat.id, { ...chat, messages });
      return save(chat.id);
    },
  };

  const passes = createChatPasses({
    api,
    clock,
    book,
    chats: atHand,
    ownWordsOf: async (_folder, along) => sharer.ownWords(along),
    hidePaths: async (text) => _noLocalPaths(text),
    tell: (text) => void told.push(text),
    repaint() {},
  });

  const sharer = {
    ...passes,
    api,
    person,
    disk,
    book,
    chats,
    busy,
    told,
    clock,
    isIndexWhole: true,
    /** Chats without a panel, and how often any was read. */
    closed: new Set<string>(),
    reads: 0,
    /** The user's prompt and rules. The prompt is null while it cannot be read. */
    own: { prompt: '', rules: [] } as OwnWords,
    ownWords: ({ prompt, rules }: Along): OwnWords => ({
      prompt: prompt ? sharer.own.prompt : '',
      rules: rules ? sharer.own.rules : [],
    }),
    isDead: () => isDead,

    write(convId: string, content: string, fields: Partial<ChatMessage> = {}): void {
      const chat = chatOf(convId);
      chat.messages.push({ role: 'user', content, ts: clock.now(), _qid: timedId(clock, 'q', 6), ...fields });
      chat.updatedAt++;
      save(convId);
    },
    rename(convId: string, title: string): void {
      atHand.followTitle(convId, title);
      passes.shareRenamePush(convId);
    },
    delete(convId: string): void {
      chats.delete(convId);
      onDisk(() => disk.chats.delete(convId));
      passes.dropSharesFor(new Set([convId]));
    },
    /** Shares a chat as the dialog does. */
    async share(convId: string, email: string, goesAlong = { prompt: true, rules: true }): Promise<void> {
      const title = _noLocalPaths(chatOf(convId).title ?? '');
      const messages = (await atHand.shareable(convId)) ?? [];
      const answer = await api.shareCreate(
        email,
        title,
        messages,
        contextOf(sharer.ownWords(goesAlong)),
        randomHex(16),
      );
      if (!answer.ok) throw new Error(answer.error);
      const { shareId, to } = answer;
      const titles = { seenTitle: readTitle(title), ownTitle: chatOf(convId).title };
      book.set(convId, { shareId, members: [to], rev: 1, owner: true, account: person.email, goesAlong, ...titles });
    },
    /** Chooses anew what goes along, as in the dialog that tells who shares the chat. */
    async choose(convId: string, along: Along): Promise<string | undefined> {
      const record = book.of(convId);
      return record ? chooseAlong({ api, book }, record, along) : 'not_shared';
    },
    /** What the window does every 45 seconds. Returns when the installation dies, too. */
    async pass(): Promise<void> {
      await Promise.race([death, passes.shareInboxCheck()]);
      await Promise.race([death, passes.shareSyncNow()]);
    },
    texts: (convId: string) => chats.get(convId)?.messages.map(({ content }) => content),
    /** The chat that came with a share. */
    received: () => [...chats.values()].find(({ sharedClone }) => sharedClone)?.id ?? '',
  };
  return sharer;
}

export type Sharer = ReturnType<typeof openSharer>;
