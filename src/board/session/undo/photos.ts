// Undo photos: whole boards as JSON texts.
import { type Fields, isRecord, parseJson, recordOf, recordsOf } from '../../../base/json.ts';
import { validaTablero } from '../../document.ts';
import type { StoredBoardDocument } from '../../records.ts';
import { isAmong, sinTarjetas } from '../../without-cards.ts';

/** Where page storage holds those that the folder has not taken yet. */
export const KEPT_PHOTOS = 'kanbanRecuerdo';

/** The photos as they are kept outside memory. An earlier form holds one photo and no list. */
export function photosIn(kept: unknown): Fields[] {
  const { fotos } = recordOf(kept);
  return recordsOf(fotos ?? [kept]);
}

/** A photo with this field is merged into the board of the moment, instead of taking its place. */
const MERGE = '_kbFusion';

/** A step of this page, into whose board another writer's then came: undoing it still takes away what it had added. */
const STEP = '_kbPaso';

/** Marks what another writer has changed since, or an agent was given, and undoing therefore leaves as it is. */
const CHANGED_SINCE = '_kbAjena:';

/** Marks what a photo of work that gave way brings back. The rest of it only says where that stood. */
const GAVE_WAY = '_kbCedido:';

/** Marks a photo of what the user has deleted, which comes back although it lies in the trash. */
const DELETED = '_kbBorrado';

export interface Photo {
  document: StoredBoardDocument;
  isMerge: boolean;
  /** The photo is what stood before a change on this page, and not work that once gave way. */
  isStep: boolean;
  /** The user has deleted what `gaveWay` names. */
  isDeletion: boolean;
  /** The keys of what undoing leaves as it is, as `changedKeys` gives them. */
  changedSince: ReadonlySet<string>;
  /** The keys of what gave way; none in a photo of an earlier version, which then brings back all that it holds. */
  gaveWay: ReadonlySet<string>;
}

/** Marks photos without parsing or copying their texts, however large they are. */
function marker(...marks: string[]): (photo: string) => string {
  const front = `{${marks.map((mark) => `${JSON.stringify(mark)}:1,`).join('')}`;
  return (photo) => (photo.startsWith(front) ? photo : front + photo.slice(1));
}

export const asMergePhoto = marker(MERGE);

const asStep = marker(STEP);

const gaveWayMarks = (keys: readonly string[]) => keys.map((key) => GAVE_WAY + key);

export const asGaveWay = (keys: readonly string[]) => marker(MERGE, ...gaveWayMarks(keys));

/** Marks a photo from before a deletion. The keys are those of what was deleted. */
export const asDeletion = (keys: readonly string[]) => marker(MERGE, DELETED, ...gaveWayMarks(keys));

/** Makes the function that marks the steps of the undo ring, once another writer's board has come into the live one. */
export function stepMarker(changedSince: readonly string[] = []): (photo: string) => string {
  const mark = marker(MERGE, ...changedSince.map((key) => CHANGED_SINCE + key));
  return (photo) => mark(asMergePhoto(photo) === photo ? photo : asStep(photo));
}

/** Reads a photo. Null for a text that is no board, such as a photo of the workspace layout. */
export function readPhoto(text: string): Photo | null {
  const document = parseJson(text);
  if (!validaTablero(document) || document.boards.length === 0) return null;
  const isMerge = Boolean(document[MERGE]);
  const isStep = !isMerge || Boolean(document[STEP]);
  const isDeletion = Boolean(document[DELETED]);
  for (const mark of [MERGE, STEP, DELETED]) delete document[mark];
  function takeKeys(mark: string): ReadonlySet<string> {
    const marked = Object.keys(document as object).filter((field) => field.startsWith(mark));
    for (const field of marked) delete (document as Fields)[field];
    return new Set(marked.map((field) => field.slice(mark.length)));
  }
  const [changedSince, gaveWay] = [takeKeys(CHANGED_SINCE), takeKeys(GAVE_WAY)];
  return { document, isMerge, isStep, isDeletion, changedSince, gaveWay };
}

/** The photo without these cards: the very text when it holds none of them, null when it does not parse. */
export function kbSinTarjetas(photo: string, ids: ReadonlySet<string>): string | null {
  const document = parseJson(photo);
  if (!isRecord(document)) return null;
  const rest = sinTarjetas(document, isAmong(ids));
  return rest === document ? photo : JSON.stringify(rest);
}
