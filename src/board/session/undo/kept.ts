// Photos of work that gave way live on outside memory for 48 hours: in the data root, else in page storage.
import { attempt } from '../../../base/answer.ts';
import { type Fields, isRecord, parseJson } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import { cardIds, isTombstoned } from '../../document.ts';
import { TRASH_TTL_MS } from '../../limits.ts';
import type { UndoPhoto } from '../../records.ts';
import { isAmong, sinTarjetas } from '../../without-cards.ts';
import { sameJson } from '../adoption/judge.ts';
import type { SessionCore } from '../ports.ts';
import { asMergePhoto, KEPT_PHOTOS, photosIn } from './photos.ts';

const MOST_IN_PAGE_STORAGE = 5;

const ONLY_IN_UNDO =
  '⚠ Lo que tenías sin guardar sólo está en Deshacer: no se pudo copiar ni a la carpeta ni al navegador (un reinicio lo perdería)';

const isLayout = (photo: string) => photo.includes('"_zuvUi":true');

export function createKeeping({ api, clock, live, parts, storage, toast }: SessionCore) {
  function isCurrent(photo: Fields): photo is Fields & UndoPhoto {
    const age = clock.now() - Number(photo.at);
    return typeof photo.json === 'string' && age >= 0 && age < TRASH_TTL_MS;
  }

  const toFolder = (photo: UndoPhoto): boolean => attempt(() => api.kbRecuerdoSave?.(photo))?.ok ?? false;

  /** Gives photos to the folder, the oldest first, up to the first that it does not take. */
  const allToFolder = (newestFirst: UndoPhoto[]): boolean => newestFirst.toReversed().every(toFolder);

  const kbFotosCache = (): UndoPhoto[] => photosIn(parseJson(readStored(storage, KEPT_PHOTOS))).filter(isCurrent);

  const toPageStorage = (fotos: UndoPhoto[]) =>
    writeStored(storage, KEPT_PHOTOS, fotos.length > 0 ? JSON.stringify({ fotos }) : null);

  /** The photo without the cards that were purged since. A layout has none. */
  function prepare(photo: string): { document: Fields; text: string } | null {
    const stored = parseJson(photo);
    if (!isRecord(stored)) return null;
    const alive = new Set(cardIds(live.KB));
    const purged = parts.kbPurgadas();
    const isGone = isAmong({ has: (id) => !alive.has(id) && !isTombstoned(live.KB, id) && purged.has(id) });
    const document = sinTarjetas(stored, (id, card) => !alive.has(id) && isGone(id, card));
    return { document, text: document === stored ? photo : JSON.stringify(document) };
  }

  const kbRecuerdo = (photo: string): string | null => prepare(photo)?.text ?? null;

  function kbGuardaRecuerdo(json: string): boolean {
    const photo = { at: clock.now(), json };
    const pending = kbFotosCache().filter((other) => other.json !== json);
    const isInFolder = allToFolder([photo, ...pending]);
    const isKept = isInFolder || toPageStorage([photo, ...pending].slice(0, MOST_IN_PAGE_STORAGE));
    if (isInFolder) toPageStorage([]);
    if (!isKept) toast(ONLY_IN_UNDO);
    return isKept;
  }

  const folderPhotos = (): UndoPhoto[] => photosIn(attempt(() => api.kbRecuerdoLoad?.())).filter(isCurrent);

  /** Whether the board looks like this already, so that undoing would change nothing. */
  function isShown(document: Fields): boolean {
    const { _kbFusion: _mark, ...content } = document;
    const apart = { rev: undefined, docId: undefined };
    return sameJson({ ...content, ...apart }, { ...live.KB, ...apart });
  }

  function kbRecuerdoDelArranque(): void {
    const inFolder = folderPhotos();
    const cached = kbFotosCache();
    const hasMoved = allToFolder(cached);
    const photos = new Map([...cached, ...inFolder].map((photo) => [photo.json, photo]));
    // Those of one moment are the steps of one copy, in their order.
    for (const { json } of [...photos.values()].reverse().sort((a, b) => a.at - b.at)) {
      const prepared = isLayout(json) ? null : prepare(json);
      if (prepared && !isShown(prepared.document)) parts.pushUndo(asMergePhoto(prepared.text));
    }
    const left = hasMoved ? [] : cached.map(({ at, json }) => ({ at, json: kbRecuerdo(json) }));
    toPageStorage(left.filter((photo): photo is UndoPhoto => photo.json !== null));
  }

  return { kbRecuerdo, kbGuardaRecuerdo, kbRecuerdoDelArranque };
}
