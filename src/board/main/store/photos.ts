// Undo photos keep work that a conflict displaced. Their files exist only while there is a current photo.
import { type Answer, messageOf } from '../../../base/answer.ts';
import { recordOf } from '../../../base/json.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { draftOf, type Found, type NotReadable, type TwoCopyDocument } from '../../../base/main/two-copy.ts';
import type { KeptPhotos } from '../../channels.ts';
import { TRASH_TTL_MS } from '../../limits.ts';
import type { UndoPhoto } from '../../records.ts';

interface Album {
  /**
   * Entries stay unknown until `fotosDe` has checked them one by one.
   */
  fotos: unknown[];
}

export interface Photos {
  fs: FileSystem;
  document: TwoCopyDocument<Album>;
  /**
   * A number of bytes: `guardaRecuerdo` measures it against `Buffer.byteLength`.
   */
  kbMax: number;
  now(): number;
}

type AlbumRead = Found<Album> | NotReadable;

const MOST_PHOTOS = 5;

/**
 * `json` need not parse to pass here. A purge drops such a photo later.
 */
function isPhoto(entry: unknown): entry is UndoPhoto {
  const { at, json } = recordOf(entry);
  return Number.isFinite(at) && typeof json === 'string';
}

/**
 * A malformed entry is dropped alone, and a value without a list counts as empty.
 */
export function fotosDe(value: unknown): UndoPhoto[] {
  const { fotos } = recordOf(value);
  return Array.isArray(fotos) ? fotos.filter(isPhoto) : [];
}

/**
 * An album without a single valid photo is none, in line with `publicaFotos`, which deletes the
 * files instead of writing an empty list.
 */
export function isAlbum(value: unknown): value is Album {
  return fotosDe(value).length > 0;
}

/** When a photo expires. It may hold deleted cards, so it lasts as long as the trash. */
export function expiryOf({ at }: UndoPhoto): number {
  return at + TRASH_TTL_MS;
}

/**
 * A photo dated ahead of the clock is not current either, and at the exact moment of expiry it is
 * already gone.
 */
export function vigente(photo: UndoPhoto, now: number): boolean {
  return photo.at <= now && now < expiryOf(photo);
}

export function cleaningDraftOf(copy: string): string {
  return `${copy}.limpia.tmp`;
}

/**
 * A failed read looks like an empty album here, so ask `hasUnreadCopy` before writing what follows
 * from it.
 */
export function photosIn(read: AlbumRead): UndoPhoto[] {
  return read.ok ? fotosDe(read.value) : [];
}

/**
 * Whether some copy could not be read. Bytes that nobody has seen are never written over. Copies that were read and are
 * no album may be.
 */
export function hasUnreadCopy(read: AlbumRead): boolean {
  return read.ok ? read.incierto !== undefined : read.faults.some(({ wasRead }) => !wasRead);
}

/**
 * Replaces the whole album: generation 4 is followed by 5, and a failed read by 1. It does not
 * check for unread copies, which is up to the caller.
 */
export function publicaFotos({ fs, document }: Photos, read: AlbumRead, fotos: UndoPhoto[]): Answer {
  if (fotos.length > 0) {
    const written = document.escribe((read.ok ? read.gen : 0) + 1, { fotos });
    if (!written.ok) return written;
    // A write that is only partial is reported as a failure.
    return written.partial ? { ok: false, error: 'partial' } : { ok: true };
  }
  const copies = [document.file, document.bak];
  try {
    // Missing files are no error. The first real failure ends the loop, so the copies go before
    // their drafts.
    for (const path of [...copies, ...copies.map(draftOf), ...copies.map(cleaningDraftOf)])
      fs.rmSync(path, { force: true });
    return { ok: true };
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}

export function guardaRecuerdo(photos: Photos, request?: { json: string; at?: number }): Answer {
  if (typeof request?.json !== 'string') return { ok: false, error: 'invalid' };
  const now = photos.now();
  const { json, at } = request;
  const read = photos.document.estado();
  if (hasUnreadCopy(read)) return { ok: false, error: 'recuerdo ilegible (E/S)' };

  // A date ahead of the clock would make the new photo not current, and the next read would drop
  // it.
  const fotos = [{ at: typeof at === 'number' && Number.isFinite(at) ? Math.min(at, now) : now, json }];
  let bytes = Buffer.byteLength(json);
  for (const earlier of photosIn(read).filter((photo) => vigente(photo, now) && photo.json !== json)) {
    bytes += Buffer.byteLength(earlier.json);
    // The new photo is counted but not refused here. With a cap of 1000, a new one of 100 bytes
    // keeps an earlier 300, stops at the next 200 (600 > 500), and a 50 after that is lost too, so
    // the newest remain without gaps.
    if (fotos.length === MOST_PHOTOS || bytes > photos.kbMax / 2) break;
    fotos.push(earlier);
  }
  return publicaFotos(photos, read, fotos);
}

export function leeRecuerdo(photos: Photos): KeptPhotos | null {
  const now = photos.now();
  const read = photos.document.estado();
  const stored = photosIn(read);
  const fotos = stored.filter((photo) => vigente(photo, now));
  // Reading also removes expired photos from the disk. Its answer does not depend on whether that
  // succeeds.
  if (fotos.length < stored.length && !hasUnreadCopy(read)) publicaFotos(photos, read, fotos);
  return fotos[0] ? { at: fotos[0].at, json: fotos[0].json, fotos } : null;
}
