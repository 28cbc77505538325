// What the application writes into a skill's folder.
import { join } from 'node:path';
import { type Answer, attempt, messageOf } from '../../base/answer.ts';
import { readFileBounded, readFileBufBounded } from '../../base/main/read.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { writeFileWhole } from '../../base/main/write.ts';
import { KiB, MiB } from '../../base/sizes.ts';
import type { SkillOrigin } from '../channels.ts';
import { reescribeNombre } from '../front-matter.ts';
import { CENTINELA, isOrigin, normalOrigin } from '../origin.ts';

export const SKILL_FILE = 'SKILL.md';
export const SKILL_FILE_CAP = 8 * MiB;

const MARK_CAP = 4 * KiB;
const PERMISSIONS = 0o777;

/** Reads a skill's mark. Undefined without one; what cannot be understood counts as the user's own. */
export function leeOrigen(fs: FileSystem, skill: string): SkillOrigin | undefined {
  const mark = readFileBounded(fs, join(skill, CENTINELA), MARK_CAP);
  if (!mark.ok && mark.reason === 'enoent') return undefined;
  const origin = mark.ok ? normalOrigin(mark.text) : '';
  return isOrigin(origin) ? origin : 'propia';
}

/** Marks a skill's origin. The mark replaces whatever has its name: through a link it would end up in another file. */
export function ponOrigen(fs: FileSystem, skill: string, origin: unknown): Answer<{ origen: SkillOrigin }> {
  const origen = normalOrigin(String(origin ?? ''));
  if (!isOrigin(origen)) return { ok: false, error: 'origen inválido' };
  if (!attempt(() => fs.statSync(skill).isDirectory())) return { ok: false, error: 'skill no encontrada' };
  try {
    writeFileWhole(fs, join(skill, CENTINELA), `${origen}\n`);
    return { ok: true, origen };
  } catch (failure) {
    return { ok: false, error: messageOf(failure) };
  }
}

/** Edits a text byte by byte, so that its encoding stays what it is: `edit` gets and answers one character a byte. */
export function editText(fs: FileSystem, file: string, edit: (text: string) => string): void {
  const bytes = readFileBufBounded(fs, file, SKILL_FILE_CAP);
  if (!bytes) throw new Error(`${file} cannot be read`);
  const { mode } = fs.statSync(file);
  writeFileWhole(fs, file, Buffer.from(edit(bytes.toString('latin1')), 'latin1'), mode & PERMISSIONS);
}

export const asBytes = (text: string) => Buffer.from(text).toString('latin1');

/** Writes a copy's new name into its text. A failure leaves the old one, and a link gives way to a text of its own. */
export function renameInText(fs: FileSystem, skill: string, name: string): void {
  attempt(() => editText(fs, join(skill, SKILL_FILE), (text) => reescribeNombre(text, asBytes(name))));
}
