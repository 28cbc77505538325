/*
 * Connects sharing to the rest of the page. `start` fills the common `outside` object, then
 * creates the chat passes. The two exported objects exist as soon as the module loads, so they
 * look up `passes` at each call, and the members that use it work only after `start` has run.
 */
import { attemptAsync } from '../../base/answer.ts';
import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import { learnShareService } from '../../ui/page/index.ts';
import type { ChatPasses } from '../chats/passes.ts';
import { openShareBook } from '../share-book.ts';
import { startChatPasses } from './chats.ts';
import { shareInfoModal } from './info-modal.ts';
import { isShared, markShares } from './marks.ts';
import { outside } from './outside.ts';
import { ownersWords } from './owners-words.ts';
import { shareModal } from './share-modal.ts';
import { shareProject } from './share-project.ts';
import { skillInboxCheck, skillModal } from './skills/index.ts';
import { takeBackUnconfirmed } from './unconfirmed.ts';
import { offerWithdrawal } from './withdrawing.ts';
import { dropEndedShares } from './workspace-shares.ts';

let passes: ChatPasses;

/** Sharing, as the features around it know it. */
export const shareView: Neighbours['share'] = {
  isShared,
  // The book may not be open yet when this is asked. The answer is then null, as for a chat
  // without a share.
  shareOf: (convId) => outside.book?.of(convId) ?? null,
  ownersWords,
  shareModal: (panel) => void shareModal(panel),
  shareProject,
  shareInfoModal,
  // A direct reference to `passes.shareSyncNow` would be evaluated at load time, when `passes` is
  // still undefined, and would throw.
  shareSyncNow: () => passes.shareSyncNow(),
  shareRenamePush: (convId) => passes.shareRenamePush(convId),
  skillModal: (skill) => void skillModal(skill),
  offerWithdrawal,
  dropSharesFor(convIds) {
    passes.dropSharesFor(convIds);
    dropEndedShares();
  },
  chatMoved: (convId) => passes.chatMoved(convId),
  folderMoved: (from, to) => passes.folderMoved(from, to),
};

/** What the page looks for while it runs. */
export const bootPorts = {
  shareInboxCheck: () => passes.shareInboxCheck(),
  async shareSyncNow() {
    // Old unconfirmed attempts are taken back after the sync has finished. If it rejects, they
    // wait for a later call.
    await passes.shareSyncNow();
    await takeBackUnconfirmed();
  },
  skillInboxCheck,
};

export function start(context: PageContext, ports: Neighbours): void {
  Object.assign(outside, context, ports, { book: openShareBook(context.storage, context.clock, markShares) });
  passes = startChatPasses();
  // `start` does not wait for the service, so a slow answer does not hold up the page.
  void attemptAsync(() => learnShareService(context.api));
}
