import { attemptAsync } from '../../../base/answer.ts';
import type { ImportedSession } from '../../imported.ts';
import { importTitle, opensWithInjected } from '../../transfer/title.ts';
import { outside } from '../panels/outside.ts';
import { chatState } from '../panels/state.ts';
import { onItsWay } from '../panels/store-calls.ts';

export interface Placing {
  id: string;
  folder: string;
  /** What goes before the title; empty for nothing. */
  prefix: string;
  /** The time of a chat that has none of its own. */
  otherwiseAt: number;
}

/** Stores an imported chat. False when the store did not take it; the index then does not list it either. */
export async function storeChat(chat: ImportedSession, { id, folder, prefix, otherwiseAt }: Placing): Promise<boolean> {
  const title = chat.title || importTitle(chat.messages);
  const entry = {
    id,
    title: prefix ? `${prefix} ${title}` : title,
    // A save names any other chat after its first user message, whatever that holds.
    titleCustom: Boolean(chat.title || prefix) || opensWithInjected(chat.messages),
    updatedAt: chat.updatedAt || otherwiseAt,
    folder,
    // Without it, an old answer that begins with a warning sign would count as this chat's error.
    lastError: '',
    // Left unanswered in another tool, it must not set an agent to work when it is opened to be read.
    ...(chat.messages.at(-1)?.role === 'user' && { userStopped: 1 as const }),
  };
  // Listed before it is sent: an index that is saved while the answer is on its way would delete it.
  chatState.conversations.push(entry);
  const answer = await attemptAsync(() => onItsWay(outside.api.convUpsert({ ...entry, messages: chat.messages })));
  if (!answer?.ok) chatState.conversations = chatState.conversations.filter((listed) => listed.id !== id);
  return answer?.ok === true;
}
