// Each chat says itself that it is shared. This user's other computers have the chats, but not this one's book.
import { chatState, convOf, markShared } from '../../conversations/page/index.ts';
import type { ShareMark } from '../../conversations/records.ts';
import type { ChatShareRecord } from '../records.ts';
import { outside } from './outside.ts';
import { shareFromWorkspace } from './workspace-shares.ts';

/** Shares that this page has marked as ended. One that comes back is another computer's, which shares the chat still. */
const ended = new Set<string>();

/** Whether this computer's book says that a marked share is over. It says nothing of those that it does not know. */
const isOver = ({ shareId }: ShareMark) =>
  !ended.has(shareId) && (outside.book.isEnded(shareId) || outside.book.isWithdrawn(shareId));

/** Has the chats say what this computer's book does. */
export function markShares(): void {
  for (const chat of chatState.conversations) {
    const live = chat.share?.ended ? undefined : chat.share;
    if (live && !isOver(live)) continue;
    if (live) ended.add(live.shareId);
    const own = outside.book.of(chat.id);
    if (own) markShared(chat, { shareId: own.shareId, account: own.account });
    else if (live) markShared(chat, { ...live, ended: true });
  }
}

/** The record of a share that is not in this computer's book: another one has made it, or received it. */
export function shareElsewhere(convId: string | null): ChatShareRecord | undefined {
  const chat = convOf(convId);
  if (!chat) return undefined;
  const { shareId = shareFromWorkspace(chat.id), account, ended: isEnded } = chat.share ?? {};
  if (!shareId || isEnded || outside.book.isWithdrawn(shareId)) return undefined;
  return { shareId, members: [], rev: 1, owner: !chat.sharedClone, account };
}

export const isShared = (convId: string | null) => Boolean(outside.book?.of(convId) ?? shareElsewhere(convId));
