// What the page has of the board. Another writer's file is compared with that, and not with what was last read: the page may
// not know of it yet. The last save also lies in the profile, so that a start knows it too.
import { attempt } from '../../../base/answer.ts';
import { docsDistintos } from '../../../base/identity.ts';
import { randomHex } from '../../../base/ids.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { readCapOf } from '../../../base/main/two-copy.ts';
import { readBytes, readCopy } from '../../../base/main/two-copy-envelope.ts';
import type { SaveBase } from '../../../workspaces/stored.ts';
import type { LoadedBoard } from '../../channels.ts';
import { validaTablero } from '../../document.ts';
import {
  descend,
  holds,
  type Known,
  lineageAfter,
  type Meeting,
  meet,
  nameWriter,
  type Seen,
  seenIn,
  uniteSeen,
} from '../../lineage.ts';
import type { StoredBoardDocument } from '../../records.ts';
import type { Kept, Stored } from './kept.ts';

type Board = StoredBoardDocument;

interface Held extends Known {
  hash: string;
  /** What the page had before and this one cannot tell of: each is a whole board, so none stays without need. */
  earlier: readonly Held[];
}

export interface LastSaveFile {
  fs: FileSystem;
  /** Undefined: nothing outlives the process. */
  path?: string;
  /** Where an earlier version may have left it, or that of another board. */
  former?: string;
  kbMax: number;
}

export function createPageCopy(kept: Kept<Board>, { fs, path, former, kbMax }: LastSaveFile) {
  let writer = '';
  let saves = 0;
  /** The page's last save, or what it began with. */
  let own: Held | undefined;
  /** What it was told since. It may not have taken that in. */
  let told: Held | undefined;
  let isRead = path === undefined;

  /**
   * Names the next save. Whoever has seen a save has seen the writer's earlier ones. A board that lacks some therefore
   * gets another writer.
   */
  function nameSave(seen: Seen): [string, number] {
    if (saves === 0 || seen[writer] !== saves) [writer, saves] = [nameWriter(seen, randomHex(4)), 0];
    return [writer, ++saves];
  }

  kept.linajeDe = (from, value) => attempt(() => descend(from, value, nameSave));

  /**
   * Reads the page's last save. The page may be older than this store, whose thread can end. Then this file tells what
   * it has. It is not parsed while the disk still holds the same bytes.
   */
  function readLastSave(stored: Stored<Board>): void {
    if (isRead || !path) return;
    isRead = true;
    own = heldIn(path, stored) ?? (former === undefined ? undefined : takeFormer(former, path, stored));
  }

  function heldIn(file: string, stored: Stored<Board>): Held | undefined {
    const bytes = readBytes(fs, file, readCapOf(kbMax));
    if (bytes.kind !== 'bytes') return undefined;
    const hash = sha256Hex(bytes.content);
    const copy = hash === stored.hash ? stored : readCopy(fs, file, readCapOf(kbMax), validaTablero);
    return 'kind' in copy && copy.kind !== 'document' ? undefined : hold({ ...copy, hash });
  }

  /** Takes over what an earlier version has left, unless another data root stood at this path then. */
  function takeFormer(file: string, place: string, stored: Stored<Board>): Held | undefined {
    const held = heldIn(file, stored);
    if (!held || !stored.value || docsDistintos(held.value, stored.value)) return undefined;
    attempt(() => fs.renameSync(file, place));
    return held;
  }

  function keepLastSave(): void {
    if (!path) return;
    const draft = `${path}.tmp`;
    attempt(() => {
      fs.copyFileSync(kept.document.bak, draft, fs.constants.COPYFILE_FICLONE);
      fs.renameSync(draft, path);
    });
  }

  /**
   * What the page has once it knows `stored`. `last` is what the page had until now, unless that was another document.
   */
  function hold(stored: Pick<Stored<Board>, 'gen' | 'value' | 'hash' | 'linaje'>, last?: Held): Held {
    const { gen, value, hash } = stored;
    const before = last && !docsDistintos(last.value, value) ? last : undefined;
    if (before?.hash === hash) return before;
    const linaje = before ? attempt(() => lineageAfter(before, stored, nameSave)) : stored.linaje;
    const known = seenIn({ gen, value, linaje });
    const earlier = before ? [before, ...before.earlier].filter((one) => !holds(known, seenIn(one))) : [];
    return { gen, value, hash, linaje, seen: uniteSeen(known, before?.seen ?? {}), earlier };
  }

  function heldAt({ baseGen, baseHash }: SaveBase, stored: Stored<Board>): Held | undefined {
    readLastSave(stored);
    return told && told.gen === baseGen && (!baseHash || told.hash === baseHash) ? told : own;
  }

  function compare(held: Held | undefined, stored: Stored<Board>): Meeting | undefined {
    const isOther = !held || held.hash === stored.hash || docsDistintos(held.value, stored.value);
    // A file that nobody can make sense of must not hold up the saves.
    return isOther ? undefined : attempt(() => meet(held, stored));
  }

  /** The last board that the page was said to lack. */
  let missed: string | undefined;

  return {
    /** The page's last save, as the profile has it. */
    lastSave(): Stored<Board> | undefined {
      const copy = path === undefined ? undefined : readCopy(fs, path, readCapOf(kbMax), validaTablero);
      if (copy?.kind !== 'document') return undefined;
      const { gen, value, content, linaje } = copy;
      return { gen, value, linaje, hash: sha256Hex(content), bytes: content.length, huella: '' };
    },
    /** True once for each board that the page was not told of. Before it has read any, it misses none. */
    isNews(stored: Stored<Board>): boolean {
      readLastSave(stored);
      const held = told ?? own;
      if (!held || [held.hash, missed].includes(stored.hash)) return false;
      missed = stored.hash;
      return true;
    },
    /** The lineage for a save over `stored`, by a page that knows whatever it was told. */
    lineageOf(value: Board, stored: Stored<Board>, base: SaveBase): unknown {
      const held = heldAt(base, stored);
      const page = { seen: held?.seen ?? {}, versions: held ? [held, ...held.earlier] : [] };
      return attempt(() => descend(stored, value, nameSave, page));
    },
    saved(stored: Stored<Board>): void {
      own = hold(stored);
      told = undefined;
      keepLastSave();
    },
    /** How the page's board and `stored` stand to each other. The page is told of `stored` because its save met it. */
    met(stored: Stored<Board>, base: SaveBase): Meeting | undefined {
      const held = heldAt(base, stored);
      const meeting = compare(held, stored);
      told = hold(stored, held);
      return meeting;
    },
    /** What a page that reads the board is told of its last save. It may begin with that board. */
    read(stored: Stored<Board>): Pick<LoadedBoard, 'own' | 'hasOurs'> {
      readLastSave(stored);
      const last = own;
      const meeting = compare(last, stored);
      told = hold(stored, meeting || (last && last.gen <= stored.gen) ? last : undefined);
      own ??= told;
      const isWhole = meeting && !meeting.isApart && Object.keys(meeting.verdicts).length === 0;
      if (isWhole || last?.hash === stored.hash) return { hasOurs: true };
      if (!last?.value || !meeting) return {};
      const { gen, hash, value } = last;
      return { own: { gen, hash, value, meeting } };
    },
  };
}
