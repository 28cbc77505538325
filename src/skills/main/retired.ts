import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { sha256Hex } from '../../base/main/hash.ts';
import { readFileBufBounded } from '../../base/main/read.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';

/** A file that came with the application's skills and no longer does. */
export interface Retired {
  /** The file's place below a skills folder. */
  path: string;
  /** The SHA-256 of the copy that was distributed. Without one, no file is taken for it. */
  digest?: string;
}

export const RETIRADOS: readonly Retired[] = [
  { path: 'dispatching-parallel-agents/AUTORIDAD.md' },
  { path: 'multi-reviewer-patterns/AUTORIDAD.md' },
  { path: 'parallel-debugging/AUTORIDAD.md' },
  { path: 'task-coordination-strategies/AUTORIDAD.md' },
  { path: 'team-composition-patterns/AUTORIDAD.md' },
  { path: 'verification-before-completion/AUTORIDAD.md' },
];

/** Deletes the distributed copies. A file that differs by a single byte is the user's. */
export function removeRetired(fs: FileSystem, skillsFolder: string, retired: readonly Retired[]): void {
  for (const { path, digest } of retired) {
    const file = join(skillsFolder, path);
    const bytes = digest && readFileBufBounded(fs, file, MiB);
    if (bytes && sha256Hex(bytes) === digest) attempt(() => fs.unlinkSync(file));
  }
}
