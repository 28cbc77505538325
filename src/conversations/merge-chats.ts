// Two versions of one chat become one again, and no word of either is lost.
import { sha256OfText } from '../base/sha256.ts';
import { holdsAllOf, identityOf, isLaterText, joinHistories, newestTime } from './histories.ts';
import { withFields } from './merge.ts';
import type { ChatMessage, Conversation } from './records.ts';
import { sameValue } from './same-value.ts';
import { joinedFields } from './stored-fields.ts';

const OTHER_VERSION = 'otra versión';

const ID_LENGTH = 12;

export interface JoinedChat {
  chat: Conversation;
  /** The history that gave way, as a chat of its own. */
  branch?: Conversation;
}

/** The messages of a chat as they are stored, also when something among them is no message. */
export const historyOf = (chat: Conversation | undefined): ChatMessage[] =>
  Array.isArray(chat?.messages) ? chat.messages : [];

const timeOf = (chat: Conversation | undefined) => chat?.updatedAt ?? 0;

/**
 * The version that gave way, as a chat of its own. Its id follows from the chat and the place where the two part. So
 * every writer that meets them makes the same branch, and lets it grow instead of making one more. Nothing in it goes
 * on by itself.
 */
function branchOf(loser: Conversation, from: ChatMessage): Conversation {
  const { id, title, folder, model } = loser;
  const messages = historyOf(loser);
  return withFields({ id: `${id}-${sha256OfText(identityOf(from)).slice(0, ID_LENGTH)}` }, [
    ['title', `${title || 'Chat'} (${OTHER_VERSION})`],
    ['titleCustom', true],
    ['updatedAt', newestTime(messages) || timeOf(loser)],
    ['folder', folder],
    ['model', model],
    ['userStopped', 1],
    ['branchOf', loser.branchOf ?? id],
    ['messages', messages],
  ]);
}

/** Joins two values of a field. The side that changed it since `base` decides, and of two that did, the newer one. */
function joinField(key: keyof Conversation, ours: Conversation, theirs: Conversation, base?: Conversation): unknown {
  const [mine, other, before] = [ours[key], theirs[key], base?.[key]];
  if (sameValue(mine, other)) return other;
  if (base && (timeOf(theirs) < timeOf(base) || sameValue(other, before))) return mine;
  if (base && sameValue(mine, before)) return other;
  const difference = timeOf(ours) - timeOf(theirs);
  return difference > 0 || (difference === 0 && isLaterText(mine, other)) ? mine : other;
}

/**
 * Joins two versions of a chat. `base` is the version that both came from, if it is known. A side that loses nothing is
 * given back as it is.
 */
export function joinChats(ours: Conversation, theirs: Conversation, base?: Conversation): JoinedChat {
  const { messages, lost } = joinHistories(historyOf(ours), historyOf(theirs), historyOf(base));
  const joined = new Map<keyof Conversation, unknown>(joinedFields(ours, theirs));
  if (Array.isArray(ours.messages) || Array.isArray(theirs.messages)) joined.set('messages', messages);
  for (const key of [...Object.keys(ours), ...Object.keys(theirs)] as (keyof Conversation)[]) {
    if (!joined.has(key)) joined.set(key, joinField(key, ours, theirs, base));
  }
  const chat =
    [theirs, ours].find((side) => [...joined].every(([key, value]) => side[key] === value)) ??
    withFields(ours, [...joined]);
  return { chat, branch: lost && branchOf(lost.side === 'ours' ? ours : theirs, lost.from) };
}

/**
 * An older version without the name that the user has given the chat there alone: no newer title takes the place of such a
 * name by itself.
 */
const withoutOwnName = (older: Conversation, { title, titleCustom }: Conversation) =>
  older.titleCustom && !titleCustom
    ? withFields(older, [
        ['title', title],
        ['titleCustom', titleCustom],
      ])
    : older;

/**
 * What two versions of a chat came from, when nothing else tells: the one of which the other holds all words. Of two with
 * the same words it is the one with the older activity, and theirs if that is the same, too: a name, a folder or a mark
 * may have been changed since.
 */
export function olderOf(ours: Conversation, theirs: Conversation): Conversation | undefined {
  const [older, newer] = timeOf(theirs) > timeOf(ours) ? [ours, theirs] : [theirs, ours];
  if (holdsAllOf(historyOf(newer), historyOf(older))) return withoutOwnName(older, newer);
  return holdsAllOf(historyOf(older), historyOf(newer)) ? withoutLaterChoices(newer, older) : undefined;
}

/**
 * The version with fewer words, although its activity is the newer one. Either a clock was wrong, or the user has chosen
 * something there since. So its name, folder and model count as his latest choice, and a stop stays one.
 */
function withoutLaterChoices(shorter: Conversation, { title, titleCustom, folder, model }: Conversation): Conversation {
  return withFields(shorter, [
    ['updatedAt', undefined],
    ['userStopped', undefined],
    ['folder', folder],
    ['model', model],
    ...(shorter.titleCustom
      ? ([
          ['title', title],
          ['titleCustom', titleCustom],
        ] as [string, unknown][])
      : []),
  ]);
}

/** Adds more words to a branch that is there already. What the user has made of it since stays. */
export function growBranch(known: Conversation, branch: Conversation): JoinedChat {
  const messages = historyOf(branch);
  return holdsAllOf(historyOf(known), messages) ? { chat: known } : joinChats(known, { ...known, messages });
}
