import type { FileSystem } from '../../base/main/services.ts';
import { readProjectFile } from './project-file.ts';

/** Every model of every house gets these files, in this order. */
export const DOCS_DE_PROYECTO = ['PROMPT.md'];

function sectionOf(fs: FileSystem, folder: string, name: string): string {
  // One that was saved as UTF-16 is full of NULs.
  const text = readProjectFile(fs, folder, name)?.replaceAll('\0', '').trim();
  return text ? `\n\n# Project instructions (this workspace's ${name})\n${text}` : '';
}

/**
 * What a folder's files tell its agents, right behind the system string. Read afresh each time, so that an edit holds
 * from the next turn on.
 */
export const instruccionesDelProyecto = (fs: FileSystem, folder: string | undefined): string =>
  folder ? DOCS_DE_PROYECTO.map((name) => sectionOf(fs, folder, name)).join('') : '';

/**
 * What a run of `claude` needs beside them when it does without its folder's settings: it then passes over `CLAUDE.md`,
 * too, which is all that some projects have.
 */
export const unreadInstructions = (fs: FileSystem, folder: string | undefined): string =>
  folder && !instruccionesDelProyecto(fs, folder) ? sectionOf(fs, folder, 'CLAUDE.md') : '';
