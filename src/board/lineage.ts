// How a board came about: which saves are in it, and which of them last changed each of its parts. That tells an old
// version from a new one, part by part and whatever the clocks say.
import { type Fields, isRecord, recordOf, recordsOf } from '../base/json.ts';
import type { Board, BoardDocument, StoredBoardDocument } from './records.ts';
import { PARTS } from './session/adoption/card.ts';
import { addedIn, type Comparable, changedIn, comparable, reorderedIn } from './session/adoption/changes.ts';
import { sameJson } from './session/adoption/judge.ts';
import { keyOf } from './session/adoption/keys.ts';

/** A writer, and the number of the last of its saves that is in a board. `EARLIEST` stands for writers of long ago. */
export type Seen = Readonly<Record<string, number>>;

/** How a board came about, as the file's envelope tells it beside the board. */
export interface Lineage {
  vistos: Seen;
  /**
   * By key, the save that last changed it, as "writer.number". What has not changed since the first of them is not in
   * it.
   */
  cambios: Readonly<Record<string, string>>;
}

export interface Version {
  gen: number;
  value: StoredBoardDocument | null;
  linaje?: unknown;
}

/** What this computer has of a board, and all saves that it knows of. */
export interface Known extends Version {
  seen: Seen;
}

/** How another writer's board stands to what this computer has of it. */
export interface Meeting {
  /** The board has nothing that was not known here. */
  isOlder: boolean;
  /** The board lacks some save that is known here. */
  isApart: boolean;
  /** The differences by key: where its version is the older one, and where neither writer knew of the other's. */
  verdicts: Record<string, 'ours' | 'clash'>;
}

const MOST_CHANGES = 5000;
const MOST_WRITERS = 1000;

/** The key for the turn up to which every writer's saves are in a board. */
const EARLIEST = '';

const NOTHING: Lineage = { vistos: {}, cambios: {} };

/** Stands for the save that is being made. */
const NEW = '';

/** The ending of a change that some program made without a word in the lineage. */
const UNTOLD = '.sin-linaje';

function lineageOf({ linaje }: Version): Lineage | undefined {
  return isRecord(linaje) && isRecord(linaje.vistos) && isRecord(linaje.cambios) ? (linaje as never) : undefined;
}

export const seenIn = (version: Version): Seen => lineageOf(version)?.vistos ?? {};

const entryOf = <T>(record: Readonly<Record<string, T>> | undefined, key: string): T | undefined =>
  record && Object.hasOwn(record, key) ? record[key] : undefined;

/** The document, ready to be compared. Another program may have left out what every board has. */
function shaped({ value }: Pick<Version, 'value'>): Comparable {
  const { boards, templates, ...fields } = recordOf(value);
  const listsOf = (order: unknown) =>
    Object.fromEntries(Object.entries(recordOf(order)).filter(([, list]) => Array.isArray(list)));
  const shapedBoard = (board: Fields) => ({
    ...(board as unknown as Board),
    cols: recordsOf(board.cols),
    cards: recordOf(board.cards),
    cardOrder: listsOf(board.cardOrder),
  });
  const document = { ...fields, boards: recordsOf(boards).map(shapedBoard), templates: recordsOf(templates) };
  return comparable(document as unknown as BoardDocument);
}

/** Whether the key is not that of a whole card. Of a card that only one of them has, its tombstone tells. */
const isNoCard = (key: string) => !key.startsWith(keyOf.card(''));

export function uniteSeen(one: Seen, other: Seen): Seen {
  const newer = Object.entries(other).filter(([writer, save]) => !(Number(entryOf(one, writer)) >= save));
  return newer.length > 0 ? { ...one, ...Object.fromEntries(newer) } : one;
}

const turnOf = (writer: string) => Number.parseInt(writer.slice(1), 10);

/**
 * Names a new writer. Its turn comes after those of all writers that it knows of, so that one number can stand for the
 * earliest.
 */
export function nameWriter(seen: Seen, id: string): string {
  const turns = Object.keys(seen).map((writer) => turnOf(writer) || 0);
  return `w${Math.max(0, ...turns) + 1}-${id}`;
}

const includes = (seen: Seen, writer: string, save: number) =>
  Number(entryOf(seen, writer)) >= save || turnOf(writer) <= Number(entryOf(seen, EARLIEST));

export const holds = (seen: Seen, saves: Seen) =>
  Object.entries(saves).every(([writer, save]) => includes(seen, writer, save));

function hasSeen(seen: Seen, change: string | undefined): boolean {
  if (change === undefined) return true;
  const [writer = '', save] = change.split('.');
  return includes(seen, writer, Number(save));
}

/**
 * Joins the earliest writers into one entry, for every start brings another. Were they only left out, two computers
 * would for ever tell each other of them.
 */
function withoutEarliest(seen: Seen): Seen {
  const turns = Object.keys(seen).flatMap((writer) => turnOf(writer) || []);
  if (turns.length <= MOST_WRITERS) return seen;
  const [last = 0] = turns.sort((one, other) => other - one).slice(MOST_WRITERS);
  const until = Math.max(last, entryOf(seen, EARLIEST) ?? 0);
  const later = Object.entries(seen).filter(([writer]) => turnOf(writer) > until);
  return Object.fromEntries([[EARLIEST, until], ...later]);
}

function changesBetween(before: Comparable, after: Comparable): string[] {
  return [
    ...changedIn(before, after).filter(isNoCard),
    ...addedIn(before, after),
    ...addedIn(after, before).filter(isNoCard),
    ...reorderedIn(before, after, sameJson),
  ];
}

/** Gives the writer and the number of a save that changes something, and what else its changes are to tell. */
type NameSave = (seen: Seen) => readonly [writer: string, save: number, mark?: string];

/** What the page of a save knows beside the stored board, the newest first. */
export interface Knowledge {
  seen: Seen;
  versions: readonly Known[];
}

/**
 * The lineage of a board that is made from another one. Where a program has left out the lineage nobody knows what it
 * had seen, and that stays so until a page has saved.
 */
export function descend(
  from: Version,
  value: StoredBoardDocument,
  nameSave: NameSave,
  page?: Knowledge,
): Lineage | undefined {
  const stored = lineageOf(from) ?? (page && NOTHING);
  if (!stored || from.value === value) return stored;
  const lineage = { ...stored, vistos: uniteSeen(stored.vistos, page?.seen ?? {}) };
  const after = shaped({ value });
  const since = (version: Version) => new Set(changesBetween(shaped(version), after));
  const sinceStored = since(from);
  const isNews = (change: string | undefined) => !hasSeen(stored.vistos, change);
  const known = (page?.versions ?? []).flatMap((version) => {
    const { cambios } = lineageOf(version) ?? NOTHING;
    const news = Object.keys(cambios).filter((key) => isNews(changeOf(cambios, key)));
    if (news.length === 0) return [];
    return [{ since: since(version), seen: version.seen, news, changeOf: (key: string) => changeOf(cambios, key) }];
  });

  /** The save that the key is to name: an earlier one of the page, or this one. Undefined where the stored one stays. */
  function changeIn(key: string): string | undefined {
    const ours = known.find(({ changeOf }) => isNews(changeOf(key)));
    const isOlder = ours && hasSeen(ours.seen, changeOf(lineage.cambios, key));
    // Going back to what an older board says is a change, too.
    if (!isOlder && !sinceStored.has(key)) return undefined;
    return ours && !ours.since.has(key) ? ours.changeOf(key) : NEW;
  }
  const keys = new Set([...sinceStored, ...known.flatMap((one) => [...one.since, ...one.news])]);
  const changes = [...keys].flatMap((key) => {
    const change = changeIn(key);
    return change === undefined ? [] : [[key, change] as const];
  });
  if (changes.length === 0) return lineage;
  const [writer, save, mark = ''] = nameSave(lineage.vistos);
  const cambios = new Map(Object.entries(lineage.cambios));
  for (const [key, change] of changes) {
    cambios.delete(key);
    cambios.set(key, change === NEW ? `${writer}.${save}${mark}` : change);
  }
  /** Whether the entry still serves. Of a deleted card its tombstone tells. */
  function isOfUse(key: string): boolean {
    const card = cardIdIn(key);
    return card === undefined || after.cards.has(card);
  }
  return {
    ...lineage,
    vistos: withoutEarliest({ ...lineage.vistos, [writer]: save }),
    cambios: Object.fromEntries([...cambios].filter(([key]) => isOfUse(key)).slice(-MOST_CHANGES)),
  };
}

/**
 * The lineage of a board that has come into the place of `before`. What a program changed there without a word in the
 * lineage counts as changed by a save of this computer, or the next file would take it back unseen.
 */
export function lineageAfter(before: Known, after: Version, nameSave: NameSave): Lineage | undefined {
  const there = lineageOf(after);
  const [had, has] = [seenIn(before), seenIn(after)];
  const isTold = there ? !(holds(had, has) && holds(has, had)) : after.gen < before.gen;
  if (isTold || !after.value) return there;
  return descend(before, after.value, (seen) => {
    const [writer, save] = nameSave(seen);
    return [writer, save, UNTOLD];
  });
}

const OF_CARDS = [keyOf.card(''), ...PARTS.map((part) => keyOf.part('', part))];

/** The card that a key is about. Undefined for the key of anything but a card or a part of one. */
function cardIdIn(key: string): string | undefined {
  const start = OF_CARDS.find((one) => key.startsWith(one));
  return start && key.slice(start.length);
}

/**
 * The save that last changed what the key is about. A part that has not changed since its card was made has the card's
 * own entry.
 */
function changeOf(cambios: Lineage['cambios'], key: string): string | undefined {
  const card = cardIdIn(key);
  const change = entryOf(cambios, key) ?? (card && entryOf(cambios, keyOf.card(card)));
  return typeof change === 'string' ? change : undefined;
}

/** The keys in which they differ. */
function differences(ours: Version, theirs: Version): string[] {
  const [our, their] = [shaped(ours), shaped(theirs)];
  const keys = [...changedIn(our, their), ...addedIn(our, their), ...addedIn(their, our), ...reorderedIn(our, their)];
  return keys.filter(isNoCard);
}

type Verdict = 'ours' | 'clash' | undefined;

const verdictsOn = (keys: string[], verdictOf: (key: string) => Verdict): Meeting['verdicts'] =>
  Object.fromEntries(keys.map((key) => [key, verdictOf(key)]).filter(([, verdict]) => verdict !== undefined));

/**
 * Compares with a board of a program without a lineage. It may have seen our changes or not. What such a one has
 * changed is mostly its own. Until a save tells that its changes are known here, they count as news at each start.
 */
function meetUnknown(ours: Known, theirs: Version): Meeting | undefined {
  const { cambios } = lineageOf(ours) ?? NOTHING;
  if (theirs.gen < ours.gen || Object.keys(cambios).length === 0) return undefined;
  const isOurs = (key: string) => changeOf(cambios, key)?.endsWith(UNTOLD) === false;
  const verdicts = verdictsOn(differences(ours, theirs), (key) => (isOurs(key) ? 'clash' : undefined));
  return Object.keys(verdicts).length > 0 ? { isApart: true, isOlder: false, verdicts } : undefined;
}

/**
 * Compares another writer's board with this computer's. Undefined when nothing can be said: texts and generations alone
 * must then decide.
 */
export function meet(ours: Known, theirs: Version): Meeting | undefined {
  const there = lineageOf(theirs);
  if (!there) return meetUnknown(ours, theirs);
  const here = lineageOf(ours) ?? NOTHING;
  const isApart = !holds(there.vistos, ours.seen);
  const isKnown = holds(ours.seen, there.vistos);
  if (!isApart && !isKnown) return { isApart, isOlder: false, verdicts: {} };

  const verdicts = verdictsOn(differences(ours, theirs), (key) => {
    const [mine, other] = [changeOf(here.cambios, key), changeOf(there.cambios, key)];
    if (mine === other) return isApart ? 'clash' : undefined;
    const [isSeenThere, isSeenHere] = [hasSeen(there.vistos, mine), hasSeen(ours.seen, other)];
    // Both writers had met before and chose differently. Now they must choose alike, or they would change places for ever.
    if (isSeenThere && isSeenHere) return (mine ?? '') > (other ?? '') ? 'ours' : undefined;
    if (isSeenThere) return undefined;
    return isSeenHere ? 'ours' : 'clash';
  });
  return { isApart, isOlder: isApart && isKnown && !Object.values(verdicts).includes('clash'), verdicts };
}
