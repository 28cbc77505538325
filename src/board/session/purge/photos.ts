// The undo steps, and those that page storage keeps, without the purged cards.
import { parseJson, textOf } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import type { SessionCore } from '../ports.ts';
import { KEPT_PHOTOS, kbSinTarjetas, photosIn } from '../undo/photos.ts';
import { cardSearch } from './search.ts';

/**
 * A photo that cannot hold a purged card passes through as the same string, unparsed. Where
 * kbSinTarjetas gives null, the empty list makes flatMap drop the whole step.
 */
export function scrubUndoRing({ state }: SessionCore, ids: ReadonlySet<string>): void {
  const mayHold = cardSearch(ids);
  state.kbUndo = state.kbUndo.flatMap((photo) => (mayHold(photo) ? (kbSinTarjetas(photo, ids) ?? []) : photo));
}

export function scrubKeptPhotos({ storage }: SessionCore, ids: ReadonlySet<string>): void {
  const text = readStored(storage, KEPT_PHOTOS);
  if (text === null) return;
  const fotos = photosIn(parseJson(text)).flatMap((photo) => {
    const json = kbSinTarjetas(textOf(photo.json), ids);
    return json ? { ...photo, json } : [];
  });
  // With no photo left, the entry itself goes instead of staying as an empty list. A single photo
  // in the earlier form is rewritten under fotos even if it named no purged card.
  const next = fotos.length > 0 ? JSON.stringify({ fotos }) : null;
  // What cannot be cleaned must not stay.
  if (next !== text && !writeStored(storage, KEPT_PHOTOS, next)) writeStored(storage, KEPT_PHOTOS, null);
}
