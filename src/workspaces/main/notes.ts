// Pointers, ids and move notes: files of one line, whose failures never stop the start.
import { attempt } from '../../base/answer.ts';
import { readFileBounded } from '../../base/main/read.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { writeFileWhole } from '../../base/main/write.ts';
import { MiB } from '../../base/sizes.ts';

/** The longest note with the path of a root that is read. */
export const POINTER_CAP = 8 * MiB;

/** Where notes about the data root lie. */
export interface Notebook {
  services: { fs: FileSystem };
  profile: string;
}

/** Reads a note. Empty when the file is absent, over the cap or unreadable. */
export function readNote(fs: FileSystem, file: string, cap: number): string {
  const read = readFileBounded(fs, file, cap);
  return read.ok ? read.text.trim().replace(/(\s)\/$/, '$1') : '';
}

/** Writes a note unless it is there already, so that an ordinary start flushes nothing. Answers whether it is. */
export function writeNote(fs: FileSystem, file: string, text: string): boolean {
  // A folder's name may end in a blank: a slash behind it, which `readNote` takes off, saves it from being trimmed.
  const written = text.replace(/\s$/, '$&/');
  const holdsText = () => readNote(fs, file, Buffer.byteLength(written)) === text;
  if (holdsText()) return true;
  attempt(() => writeFileWhole(fs, file, written));
  return holdsText();
}
