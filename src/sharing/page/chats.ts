// The chats of this page, for the passes that share them and for the dialogs that begin a share.
import { attemptAsync } from '../../base/answer.ts';
import { titleOf } from '../../conversations/actions/listing.ts';
import {
  allLivePanels,
  amendChat,
  buildHistory,
  chatState,
  convOf,
  followTitle,
  holdsChat,
  isAtWork,
  repaintSharePills,
  saveClosedChat,
  saveConversations,
  takeIn,
} from '../../conversations/page/index.ts';
import { ruleBook } from '../../rules/page/index.ts';
import { showSentence } from '../../ui/page/index.ts';
import { startState } from '../../workspaces/page/index.ts';
import { hidingPaths } from '../chats/local-paths.ts';
import { createShareable, nameMessages, regainNames } from '../chats/messages.ts';
import { type OwnWords, ownerCtxOf } from '../chats/owner-context.ts';
import { type ChatPasses, createChatPasses } from '../chats/passes.ts';
import type { ChatsAtHand } from '../chats/ports.ts';
import type { Along, SharedMessage } from '../records.ts';
import { outside } from './outside.ts';

type Shaping = ReturnType<typeof shapingFor>;

let shaping: Promise<Shaping> | undefined;

function shapingFor(home: string) {
  const _noLocalPaths = hidingPaths([home, startState._zuvRootCached]);
  return { _noLocalPaths, shareableMsgs: createShareable(_noLocalPaths, outside.clock) };
}

function shapes(): Promise<Shaping> {
  shaping ??= outside.api.shareService().then(({ home }) => shapingFor(home));
  return shaping;
}

export const hidePaths = async (text: string): Promise<string> => (await shapes())._noLocalPaths(text);

/** What a folder's agents are told; null when it could not be read. */
export async function promptIn(srcFolder: string | null | undefined): Promise<string | null> {
  if (!srcFolder) return null;
  const prompt = await attemptAsync(() => outside.api.wsPromptRead(srcFolder));
  return prompt?.ok ? prompt.text : null;
}

/** The user's own words as they go along with a chat: only those that he has chosen, and without local paths. */
export async function ownWordsOf(srcFolder: string | null | undefined, along: Along): Promise<OwnWords> {
  const { _noLocalPaths } = await shapes();
  const text = along.prompt ? await promptIn(srcFolder) : '';
  const own = along.rules ? ruleBook.active().map(_noLocalPaths) : [];
  const { prompt, rules } = ownerCtxOf(_noLocalPaths(text ?? ''), own);
  return { prompt: text === null ? null : prompt, rules };
}

/**
 * What of a stored chat travels. Its messages have their names on disk by then: without them, the user's own words would
 * come back as somebody else's. Nothing when that was not possible.
 */
export async function shareableOf(convId: string): Promise<SharedMessage[] | undefined> {
  const history = await amendChat(convId, (messages) => nameMessages(messages, outside.clock));
  return history && (await shapes()).shareableMsgs(history);
}

const isChatAtWork = (convId: string) => allLivePanels().some((panel) => holdsChat(panel, convId) && isAtWork(panel));

const chats: ChatsAtHand = {
  isIndexWhole: () => chatState._convsLoaded && !chatState._convStorePartial,
  titleOf(convId) {
    const chat = convOf(convId);
    return chat && titleOf(chat);
  },
  changedAt: (convId) => convOf(convId)?.updatedAt ?? 0,
  isAtWork: isChatAtWork,
  async read(convId, theirs) {
    const { _noLocalPaths } = await shapes();
    if (isChatAtWork(convId)) return undefined;
    return amendChat(convId, (history) => regainNames(history, theirs, _noLocalPaths));
  },
  shareable: shareableOf,
  takeIn,
  followTitle,
  async add(chat, messages) {
    if (!(await saveClosedChat({ ...chat, messages, lastError: '' }))) return false;
    if (!convOf(chat.id)) chatState.conversations.push(chat);
    await saveConversations();
    return true;
  },
};

export function startChatPasses(): ChatPasses {
  return createChatPasses({
    ...outside,
    chats,
    ownWordsOf,
    hidePaths,
    tell: showSentence,
    repaint() {
      repaintSharePills();
      buildHistory();
    },
  });
}
