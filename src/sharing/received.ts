// What the service answers was written by other people: each field is read by name, and held to its type and length.
import { numberOf, recordsOf, textOf } from '../base/json.ts';
import { beginningOf } from '../base/prose.ts';
import type { SkillDelivery } from './channels.ts';
import { ATTACHED, SHARE_MAX_BYTES, SHARE_MAX_MSGS } from './chats/messages.ts';
import { readOwnerContext } from './chats/owner-context.ts';
import type { OwnerContext, SharedMessage } from './records.ts';

const TITLE_MAX = 80;
const NAME_MAX = 254;
const MEMBERS_MAX = 100;
const LATEST_DATE = 8_640_000_000_000_000;

/** How the application marks its own notices, on which it acts. */
const NOTICE_MARKS = /^(?:\s*⟦[A-Z_]*⟧)+/;

/** A name that somebody gave, on one line. */
export const readName = (value: unknown, length = NAME_MAX): string => beginningOf(textOf(value), length).trim();

/**
 * A title on one line. Titles stand in what agents are told, where an "@" after a blank would have a file of this
 * user's opened.
 */
export const readTitle = (value: unknown): string => readName(value, TITLE_MAX).replace(/@(?<!\S@)/g, '＠');

export interface ReceivedChat {
  title: string;
  /** The title as it came, to go back unchanged: an older version would call its own chat by whatever it gets. */
  wholeTitle: string;
  messages: SharedMessage[];
  /** Some messages were too many or too long to be let in. */
  isCut: boolean;
  /** Nothing when the service named none. */
  members: string[] | undefined;
  rev: number;
  ctx: OwnerContext | null;
}

const readText = (value: unknown) => textOf(value).replace(NOTICE_MARKS, '');

/**
 * The words of a message, the same for agent and user. The one reads `content`, the other what the bubble shows: nobody
 * may slip in what only the agent sees.
 */
function readWords({ content, text }: Record<string, unknown>): Pick<SharedMessage, 'content' | 'text'> {
  const [whole, shown] = [readText(content), readText(text)];
  if (!shown) return { content: whole };
  return { content: whole === shown + ATTACHED ? whole : shown, text: shown };
}

function readMessage({ _mid, role, ts, ...words }: Record<string, unknown>): SharedMessage[] {
  const isNamed = textOf(_mid) !== '' && textOf(_mid).length <= NAME_MAX;
  if (!isNamed || (role !== 'user' && role !== 'assistant')) return [];
  const time = numberOf(ts);
  return [
    {
      _mid: textOf(_mid),
      role,
      ...readWords(words),
      ts: time > 0 && time <= LATEST_DATE ? time : 0,
    },
  ];
}

/** The newest messages, up to what may travel. */
function letIn(messages: SharedMessage[]): SharedMessage[] {
  let room = SHARE_MAX_BYTES;
  const newestFirst = messages.slice(-SHARE_MAX_MSGS).reverse();
  const tooMuch = newestFirst.findIndex(({ content, text = '' }, at) => {
    room -= content.length + text.length;
    return room < 0 && at > 0;
  });
  return (tooMuch < 0 ? newestFirst : newestFirst.slice(0, tooMuch)).reverse();
}

export function readChat(answer: object): ReceivedChat {
  const { title, messages, members, rev, ctx }: Record<string, unknown> = { ...answer };
  const byId = new Map(
    recordsOf(messages)
      .flatMap(readMessage)
      .map((message) => [message._mid, message]),
  );
  const all = [...byId.values()];
  const newest = letIn(all);
  return {
    title: readTitle(title),
    wholeTitle: textOf(title),
    messages: newest,
    isCut: newest.length < all.length,
    members: Array.isArray(members) ? readMembers(members) : undefined,
    rev: numberOf(rev),
    ctx: readOwnerContext(ctx),
  };
}

const readMembers = (members: unknown[]) => members.slice(0, MEMBERS_MAX).flatMap((member) => readName(member) || []);

/** The ids of the shares that wait in an inbox. */
export function readInbox(answer: object): string[] {
  const { items } = { items: undefined, ...answer } as { items: unknown };
  return recordsOf(items).flatMap(({ shareId }) => textOf(shareId) || []);
}

/** The skills that wait in an inbox. Whoever installs their files looks at each path. */
export function readSkillInbox(answer: object): SkillDelivery[] {
  const { items } = { items: undefined, ...answer } as { items: unknown };
  return recordsOf(items).flatMap(({ id, name, files, fromEmail }) => {
    if (!textOf(id) || !readName(name) || !Array.isArray(files)) return [];
    const texts = recordsOf(files).map(({ p, c }) => ({ p: textOf(p), c: textOf(c) }));
    return [{ id: textOf(id), name: readName(name), files: texts, fromEmail: readName(fromEmail) }];
  });
}
