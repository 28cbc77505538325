// What becomes of each field of a stored chat on its way to the page, back into the store, and between two writers.
import { recordOf, textOf } from '../base/json.ts';
import type { Conversation, ConversationIndexEntry, ConversationPatch, ShareMark } from './records.ts';

/** The names of the fields that have a row here. The messages have ways of their own. */
type StoredKey = Exclude<keyof Conversation, 'id' | 'messages'>;

interface StoredField<Key extends StoredKey> {
  /** What the page's index holds of the stored value. Undefined stays out of it. */
  index: (stored: Conversation[Key]) => ConversationIndexEntry[Key];
  /** What a save sends of the page's value: null removes the stored one, undefined leaves it as it is. */
  save: (shown: ConversationIndexEntry[Key]) => ConversationPatch[Key];
  /** Set when a save of the page's index alone sets it too. */
  isSetByIndex?: true;
  /** Set when others may change it while an agent works in the chat here. The rest its panel knows better. */
  isOpenToOthers?: true;
  /** Joins two writers' values. Without it, the side that changed the field decides. */
  join?: (ours: Conversation[Key], theirs: Conversation[Key]) => Conversation[Key];
}

type NoList = string | number | boolean | (object & { length?: undefined });

/** A list with something in it; nothing for anything else, as in a file that was edited by hand. */
const filled = <Item>(list: Item[] | null | undefined) => (Array.isArray(list) && list.length > 0 ? list : undefined);

const asItIs = <Value>(value: Value) => value;

/** A field that is in the index while it is set. When it is not, a save sends `unset`. */
const optional = <Value extends NoList>(unset: NoInfer<Value> | null | undefined) => ({
  index: (stored: Value | undefined) => stored || undefined,
  save: (shown: Value | undefined) => shown || unset,
});

/** A field that is in the index while there is something in its list. When there is not, a save sends `unset`. */
const optionalList = (unset: null | undefined) => ({
  index: filled,
  save: <Item>(shown: Item[] | null | undefined) => filled(shown) ?? unset,
});

/** The mark of a share; nothing for anything else, as in a file that was edited by hand. */
function shareMark(stored: unknown): ShareMark | undefined {
  const { shareId, account, ended } = recordOf(stored);
  if (!textOf(shareId)) return undefined;
  return { shareId: textOf(shareId), account: textOf(account) || undefined, ended: ended ? true : undefined };
}

const notOnThePage = { index: () => undefined, save: () => undefined };

/** What becomes of each field. A new chat is stored with its fields in this order. */
const FIELDS: { readonly [Key in StoredKey]: StoredField<Key> } = {
  title: { index: asItIs, save: asItIs, isSetByIndex: true, isOpenToOthers: true },
  titleCustom: { index: (stored) => stored === true, save: Boolean, isSetByIndex: true, isOpenToOthers: true },
  updatedAt: {
    index: (stored) => stored || 0,
    save: asItIs,
    isSetByIndex: true,
    join: (ours, theirs) => Math.max(ours ?? 0, theirs ?? 0) || undefined,
  },
  folder: { index: asItIs, save: asItIs, isSetByIndex: true },
  model: { index: asItIs, save: (shown) => shown || undefined, isSetByIndex: true },
  sharedClone: optional(undefined),
  // Only sharing sends it: a page that has not heard of it yet, or of its end, must not undo that by a save.
  share: { index: shareMark, save: () => undefined, isOpenToOthers: true },
  pendingContinue: optional(null),
  userStopped: optional(null),
  waitingForUser: optional(false),
  pendingActs: optionalList(null),
  pendingDirs: optionalList(null),
  // It ends with the run of the application that noted it.
  runningTask: { index: () => undefined, save: (shown) => shown || null },
  planLargo: optional(null),
  stuckRestarts: optional(0),
  stuckJudged: optional(0),
  stuckTold: optional(false),
  lastModels: optionalList(undefined),
  lastSummary: { index: asItIs, save: (shown) => shown ?? '' },
  lastError: { index: (stored) => stored ?? '', save: asItIs },
  state: { index: (stored) => stored || '', save: (shown) => shown || undefined },
  branchOf: notOnThePage,
};

const KEYS = Object.keys(FIELDS) as StoredKey[];

export const SET_BY_INDEX = KEYS.filter((key) => FIELDS[key].isSetByIndex);
export const OPEN_TO_OTHERS = KEYS.filter((key) => FIELDS[key].isOpenToOthers);

type Entries = [StoredKey, unknown][];

export function fieldsForIndex(chat: Conversation): Entries {
  const shown = <Key extends StoredKey>(key: Key) => FIELDS[key].index(chat[key]);
  return KEYS.map((key): Entries[number] => [key, shown(key)]).filter(([, value]) => value !== undefined);
}

export function fieldsToSave(entry: ConversationIndexEntry, keys = KEYS): Entries {
  const sent = <Key extends StoredKey>(key: Key) => FIELDS[key].save(entry[key]);
  return keys.map((key) => [key, sent(key)]);
}

/** Joins the fields that have a rule of their own. */
export function joinedFields(ours: Conversation, theirs: Conversation): Entries {
  const joined = <Key extends StoredKey>(key: Key) => FIELDS[key].join?.(ours[key], theirs[key]);
  return KEYS.filter((key) => FIELDS[key].join).map((key) => [key, joined(key)]);
}
