// An undo must never bring back a purged card, so the photos are cleaned after every pass over the trash. Both copies
// are judged by their own bytes: the reader would show only the winner.
import { attempt } from '../../../base/answer.ts';
import { MINUTE } from '../../../base/durations.ts';
import { parseJson, recordOf } from '../../../base/json.ts';
import { readCapOf } from '../../../base/main/two-copy.ts';
import { isAbsent, isGeneration, readBytes, sealEnvelope, writeDraft } from '../../../base/main/two-copy-envelope.ts';
import { purgedIds } from '../../document.ts';
import type { UndoPhoto } from '../../records.ts';
import { isAmong, sinTarjetas } from '../../without-cards.ts';
import {
  cleaningDraftOf,
  expiryOf,
  fotosDe,
  hasUnreadCopy,
  type Photos,
  photosIn,
  publicaFotos,
  vigente,
} from './photos.ts';

/** How long an unreadable copy is left alone while nothing changes. */
const DOUBT_MS = 10 * MINUTE;

/** The verdict of a pass. It holds while the files, the purged cards and the current photos are the same. */
interface Memo {
  huella: string;
  ids: Set<string>;
  until: number;
}

/** A copy that holds a purged card, an expired photo or something that does not parse, and what may stay of it. */
interface DirtyCopy {
  path: string;
  gen: number;
  clean: UndoPhoto[];
}

interface Scan {
  dirty: DirtyCopy[];
  unreadable: number;
  /** The earliest expiry among the photos. */
  until: number;
}

/** The photos that may stay. One that needs no change is the same object. */
function cleaned(fotos: UndoPhoto[], ids: Set<string>, now: number): UndoPhoto[] {
  return fotos.flatMap((photo) => {
    const shown = vigente(photo, now) ? parseJson(photo.json) : undefined;
    if (shown === undefined) return [];
    const rest = sinTarjetas(shown, isAmong(ids));
    return [rest === shown ? photo : { at: photo.at, json: JSON.stringify(rest) }];
  });
}

function judge(content: Buffer, ids: Set<string>, now: number) {
  const envelope = parseJson(content.toString('utf8'));
  const { _zuvTgGen: gen, value } = recordOf(envelope);
  const fotos = fotosDe(value);
  const clean = cleaned(fotos, ids, now);
  return {
    content,
    gen: isGeneration(gen) ? gen : 0,
    clean,
    isDirty: envelope === undefined || fotos.some((photo, index) => photo !== clean[index]),
    until: fotos.reduce((earliest, photo) => Math.min(earliest, expiryOf(photo)), Infinity),
  };
}

function scan({ fs, document, kbMax, now }: Photos, ids: Set<string>): Scan {
  const found: Scan = { dirty: [], unreadable: 0, until: Infinity };
  let verdict: ReturnType<typeof judge> | undefined;
  for (const path of [document.file, document.bak]) {
    const read = readBytes(fs, path, readCapOf(kbMax));
    if (read.kind !== 'bytes') {
      if (read.kind !== 'missing') found.unreadable++;
      continue;
    }
    if (!verdict?.content.equals(read.content)) verdict = judge(read.content, ids, now());
    if (verdict.isDirty) found.dirty.push({ path, gen: verdict.gen, clean: verdict.clean });
    found.until = Math.min(found.until, verdict.until);
  }
  return found;
}

/**
 * Cleans copies where they stand. Each keeps its own generation, and the other one is not touched. The next scan tells
 * what came of it.
 */
function cleanInPlace({ fs }: Photos, copies: DirtyCopy[]): void {
  for (const { path, gen, clean } of copies) {
    const draft = cleaningDraftOf(path);
    try {
      if (clean.length === 0) {
        fs.unlinkSync(path);
        continue;
      }
      writeDraft(fs, draft, sealEnvelope(gen, { fotos: clean }));
      fs.renameSync(draft, path);
    } catch {
      attempt(() => fs.unlinkSync(draft));
    }
  }
}

/** Publishes the winner's photos clean, and falls back on cleaning in place. A failure never deletes other photos. */
function republish(photos: Photos, ids: Set<string>): boolean {
  const read = photos.document.estado();
  if (hasUnreadCopy(read)) return false;
  publicaFotos(photos, read, cleaned(photosIn(read), ids, photos.now()));
  let after = scan(photos, ids);
  if (after.dirty.length > 0) {
    cleanInPlace(photos, after.dirty);
    after = scan(photos, ids);
  }
  return after.dirty.length === 0 && after.unreadable === 0;
}

interface BoardSource {
  /** The board in memory, when the files still hold it. */
  ultimo(): { value: unknown } | undefined;
  readFresh(): unknown;
}

export function createPhotoPurge(photos: Photos, board: BoardSource) {
  const { fs, document, now } = photos;
  let recLimpio: Memo | undefined;
  let recDudoso: Memo | undefined;

  function holds(memo: Memo | undefined, huella: string, ids: Set<string>): boolean {
    return memo?.huella === huella && now() < memo.until && [...ids].every((id) => memo.ids.has(id));
  }

  function purgedOnBoard(): string[] {
    const known = board.ultimo();
    if (known) return purgedIds(known.value);
    return recLimpio || recDudoso ? [] : purgedIds(board.readFresh());
  }

  function cleanBesideUnreadable(before: Scan, ids: Set<string>): Memo | undefined {
    cleanInPlace(photos, before.dirty);
    const huella = document.estadoFs();
    const after = before.dirty.length > 0 ? scan(photos, ids) : before;
    if (after.dirty.length > 0 || after.unreadable === 2) return undefined;
    return { huella, ids, until: Math.min(after.until, now() + DOUBT_MS) };
  }

  function purgaRecuerdo(given?: readonly string[]): boolean {
    if (isAbsent(fs, document.file) && isAbsent(fs, document.bak)) {
      recLimpio = undefined;
      return true;
    }
    const ids = new Set([...(given ?? []), ...purgedOnBoard()]);
    const huella = document.estadoFs();
    if (holds(recLimpio, huella, ids)) return true;
    if (holds(recDudoso, huella, ids)) return false;

    const found = scan(photos, ids);
    recLimpio = found.dirty.length + found.unreadable === 0 ? { huella, ids, until: found.until } : undefined;
    recDudoso = found.unreadable > 0 ? cleanBesideUnreadable(found, ids) : undefined;
    return recLimpio !== undefined || (found.unreadable === 0 && republish(photos, ids));
  }

  return {
    purgaRecuerdo,
    forgetVerdict() {
      recLimpio = undefined;
    },
  };
}
