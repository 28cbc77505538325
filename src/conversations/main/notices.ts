import { attempt } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import type { StoreTrouble } from '../channels.ts';
import { lightConv } from '../index-entry.ts';
import type { Conversation } from '../records.ts';
import type { StoreState } from './state.ts';

type WriteTrouble = Exclude<StoreTrouble, 'replaced'>;

const DAMAGED = 'conversations.json is damaged, and not all of it could be read';

/** What the page must know of the store. A trouble that lasts is told once, and again to each page that arrives. */
export function createNotices(context: MainContext) {
  let failing: WriteTrouble | undefined;
  let unread: string | undefined;

  const tellTrouble = () => attempt(() => context.sendToPage('zuv:store-trouble', { trouble: failing ?? null }));

  const tellUnread = (why: string) => attempt(() => context.sendToPage('zuv:store-readonly', { why }));

  function setUnread(why: string, whatFollows: string): void {
    if (unread === why) return;
    unread = why;
    tellUnread(why);
    context.logError(`conv store READ-ONLY — ${why} (${whatFollows})`);
  }

  return {
    unreadable(why: string): void {
      setUnread(
        `conversations.json could not be read (${why})`,
        'the file on disk is untouched, and new chats wait in the profile until it can be read',
      );
    },

    damaged(): void {
      setUnread(DAMAGED, 'what could be read is shown, and the damaged file is kept under a name of its own');
    },

    /** Tells that another program's version could not be read whole. It is kept under a name of its own. */
    replaced(): void {
      attempt(() => context.sendToPage('zuv:store-trouble', { trouble: 'replaced' }));
      context.logError('conv store REPLACED by a damaged file — what could be read is merged, and the file is kept');
    },

    /** Notes that the file can be read. The damage of a file stays a loss, although the file can be used again. */
    readable(): void {
      if (unread !== DAMAGED) unread = undefined;
    },

    writeFailed(trouble: WriteTrouble, why: string): void {
      if (failing === trouble) return;
      failing = trouble;
      tellTrouble();
      context.logError(`conv store NOT SAVED — ${why} (the changes wait in memory, and the write is tried again)`);
    },

    written(): void {
      if (!failing) return;
      failing = undefined;
      tellTrouble();
      context.logError('conv store saved again');
    },

    /**
     * Tells that another writer's work, or a branch that was made of it, is in the list. New branches are named, unless
     * their chat had one before.
     */
    merged({ convFull }: StoreState, before: readonly Conversation[], changed: string[]): void {
      const branched = new Set(before.map(({ branchOf }) => branchOf));
      const forked = convFull.filter(({ branchOf }) => branchOf && !branched.has(branchOf)).map(({ id }) => id);
      const index = convFull.map(lightConv);
      attempt(() => context.sendToPage('zuv:chats-merged', { index, changed, forked }));
    },

    pageArrived(): void {
      if (unread) tellUnread(unread);
      if (failing) tellTrouble();
    },
  };
}

export type Notices = ReturnType<typeof createNotices>;
