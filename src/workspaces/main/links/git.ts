// What Claude keeps of a project lies in the project, and may hold any credential that an agent was given.
import { dirname, join } from 'node:path';
import type { FileSystem } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';
import { writeFileWhole } from '../../../base/main/write.ts';
import { isDataRoot } from '../marks.ts';

/** Anchored: all that lies in a shared folder is shared, and a search in the memory itself goes on to find it. */
const SHARED = `# Telvano: lo que guardan aquí los agentes puede contener contraseñas. Solo esto se comparte.
/*
!/loops.json
!/prompts/
!/skills/
`;

/**
 * Makes git pass over them, unless there are rules already. The stores of a data root lie in its `.zuv`, and whoever
 * keeps those in git goes on to do so. Throws on failure.
 */
export function keepOutOfCommits(fs: FileSystem, folder: string): void {
  const rules = join(folder, '.gitignore');
  if (!statusOf(fs, rules) && !isDataRoot(fs, dirname(folder))) writeFileWhole(fs, rules, SHARED);
}
