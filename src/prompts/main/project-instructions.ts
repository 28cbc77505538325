import type { FileSystem } from '../../base/main/services.ts';
import { readProjectFile } from './project-file.ts';

/** Every model of every house gets these files, in this order. */
export const DOCS_DE_PROYECTO = ['PROMPT.md'];

/**
 * What a folder's files tell its agents, right behind the system string. Read afresh each time, so that an edit holds
 * from the next turn on.
 */
export function instruccionesDelProyecto(fs: FileSystem, folder: string | undefined): string {
  if (!folder) return '';
  return DOCS_DE_PROYECTO.map((name) => {
    // One that was saved as UTF-16 is full of NULs.
    const text = readProjectFile(fs, folder, name)?.replaceAll('\0', '').trim();
    return text ? `\n\n# Project instructions (this workspace's ${name})\n${text}` : '';
  }).join('');
}
