// What stands unsent in the composers of all chats, in page storage, whether or not a panel shows them.
import { isRecord, parseJson, recordOf, recordsOf, textOf } from '../../base/json.ts';
import { MiB } from '../../base/sizes.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import { type Draft, isFilled, joinDrafts } from './draft.ts';
import { setAside } from './stored-queues.ts';

const KEY = 'zuvWebDrafts';

/** The key of the drafts that have changed since `KEY` was written, by name: a draft, a `Splice`, or null for none. */
const CHANGES = 'zuvDraftChanges';

/**
 * How many characters of changes are stored by themselves: to store a pasted log anew at each pause would hold up the
 * typing, in other chats too.
 */
const FEW_CHANGES = 100_000;
const SHORT = 10_000;

/**
 * The longest draft that is stored. Page storage is for every feature: a message that is longer must find room there
 * when it is sent.
 */
const LONGEST = 4 * MiB;

const CHAT = 'conv:';
const NEW = 'new:';

/** What a draft is called. */
export const draftNames = {
  manager: 'zuv',
  loopAgent: 'loops',
  chat: (convId: string) => CHAT + convId,
  /** The name for all of a workspace's panels that have no chat yet: theirs is a list, in their order. */
  newChat: (wsId: string) => NEW + wsId,
};

function draftFrom(stored: unknown): Draft {
  const { text, attachments } = recordOf(stored);
  const files = recordsOf(attachments).flatMap(({ name, path }) =>
    typeof name === 'string' && typeof path === 'string' ? [{ name, path }] : [],
  );
  return { text: textOf(text), attachments: files };
}

const textsOf = (drafts: Iterable<readonly [name: string, draft: unknown]>) =>
  new Map(Array.from(drafts, ([name, draft]) => [name, JSON.stringify(draft)] as const));

const joinTexts = (texts: Iterable<readonly [name: string, text: string]>) =>
  `{${Array.from(texts, ([name, text]) => `${JSON.stringify(name)}:${text}`)}}`;

/** What has changed within a long text, which had `since` characters and keeps so many at both ends. */
interface Splice {
  since: number;
  head: number;
  tail: number;
  middle: string;
}

function spliceOf(known: string, text: string): Splice {
  const most = Math.min(known.length, text.length);
  let head = 0;
  while (head < most && known.charCodeAt(head) === text.charCodeAt(head)) head++;
  let tail = 0;
  while (tail < most - head && known.charCodeAt(known.length - 1 - tail) === text.charCodeAt(text.length - 1 - tail))
    tail++;
  return { since: known.length, head, tail, middle: text.slice(head, text.length - tail) };
}

const changeOf = (known = '', text = 'null') =>
  Math.min(known.length, text.length) > SHORT ? JSON.stringify(spliceOf(known, text)) : text;

function draftAfter(change: unknown, known = ''): unknown {
  const { since, head, tail, middle } = recordOf(change) as Partial<Splice>;
  if (typeof middle !== 'string') return change;
  const text = known.slice(0, head) + middle + known.slice(known.length - Number(tail));
  // A text that has changed otherwise is the best that there is.
  return (since === known.length && parseJson(text)) || parseJson(known);
}

interface Options {
  isChatGone(convId: string): boolean;
  /** Whether this is a server: it saves at each input, and any save may be the last. */
  isServer: boolean;
  /** Called when stored drafts could not be read, and were put aside. */
  onDamage(): void;
}

export function openDrafts(storage: KeyValueStorage, { isChatGone, isServer, onDamage }: Options) {
  /** The keys of texts that cannot be read, until they are put aside. */
  let damaged: string[] = [];
  function read(key: string): Record<string, unknown> {
    const drafts = parseJson(readStored(storage, key) || '{}');
    if (isRecord(drafts)) return drafts;
    damaged.push(key);
    return {};
  }

  const stored = read(KEY);
  /** The text of each draft, as `KEY` has it. */
  let whole = textsOf(Object.entries(stored));

  /** The drafts of chats that have no panel. */
  const kept = new Map<string, Draft>();
  const keptNew = new Map<string, Draft[]>();
  const changed = Object.entries(read(CHANGES)).map(([name, change]) => [name, draftAfter(change, whole.get(name))]);
  for (const [name, draft] of Object.entries({ ...stored, ...Object.fromEntries(changed) })) {
    if (name.startsWith(NEW)) keptNew.set(name, recordsOf(draft).map(draftFrom));
    else kept.set(name, draftFrom(draft));
  }

  const isGone = (name: string) => name.startsWith(CHAT) && isChatGone(name.slice(CHAT.length));

  function textsNow(inComposers: Iterable<readonly [name: string, draft: Draft]>): Map<string, string> {
    const single = new Map([...kept].filter(([name]) => !isGone(name)));
    const lists = new Map<string, Draft[]>();
    for (const [name, draft] of inComposers) {
      if (name.startsWith(NEW)) lists.set(name, [...(lists.get(name) ?? []), draft]);
      else single.set(name, joinDrafts(draft, kept.get(name)));
    }
    for (const [name, drafts] of keptNew) lists.set(name, [...(lists.get(name) ?? []), ...drafts]);
    return textsOf([
      ...[...single].filter(([, draft]) => isFilled(draft)),
      ...[...lists].filter(([, drafts]) => drafts.some(isFilled)),
    ]);
  }

  function putDamagedAside(): boolean {
    if (damaged.length === 0) return true;
    damaged = damaged.filter((key) => !setAside(storage, key));
    if (damaged.length > 0) return false;
    onDamage();
    return true;
  }

  return {
    isDamaged: damaged.length > 0,

    /** Keeps a draft, before one that is waiting already, as when a chat moves on before it has loaded. */
    keep: (name: string, draft: Draft) => void kept.set(name, joinDrafts(draft, kept.get(name))),

    take(name: string): Draft | undefined {
      const draft = kept.get(name);
      kept.delete(name);
      return draft;
    },

    /** Takes the drafts of a workspace's new chats, in the order of their panels, of which some were empty. */
    takeNew(wsId: string): Draft[] {
      const name = draftNames.newChat(wsId);
      const drafts = keptNew.get(name) ?? [];
      keptNew.delete(name);
      return drafts;
    },

    /**
     * Saves all drafts, with what the panels hold. False when something was left out, or page storage refused.
     * `isLast`: the page ends, and the paths in the texts may change before the next one reads them.
     */
    save(inComposers: Iterable<readonly [name: string, draft: Draft]>, isLast = false): boolean {
      if (!putDamagedAside()) return false;
      const all = [...textsNow(inComposers)];
      const fits = ([name, text]: [string, string]) => isServer || text.length <= LONGEST || whole.get(name) === text;
      const texts = new Map(all.filter(fits));
      const names = new Set([...whole.keys(), ...texts.keys()]);
      const changed = [...names].filter((name) => texts.get(name) !== whole.get(name));
      // Once the paths in a text have changed, a change within it has lost its place.
      const known = isServer ? new Map<string, string>() : whole;
      const news = joinTexts(changed.map((name) => [name, changeOf(known.get(name), texts.get(name))]));
      const isShort = isServer && joinTexts(texts).length <= FEW_CHANGES;
      const isWhole = isLast || isShort || news.length > FEW_CHANGES;
      if (isWhole && changed.length > 0) {
        // The page may end between these writes, and older changes must not count again then.
        if (readStored(storage, CHANGES)) writeStored(storage, CHANGES, news);
        if (!writeStored(storage, KEY, joinTexts(texts))) return false;
        whole = texts;
      }
      if (!writeStored(storage, CHANGES, isWhole || changed.length === 0 ? null : news)) return false;
      return texts.size === all.length;
    },
  };
}

export type KeptDrafts = ReturnType<typeof openDrafts>;
