import type { FileSystem } from '../../base/main/services.ts';
import { PRIVATE_FOLDER } from '../../base/main/write.ts';

const OTHERS = 0o077;

/** Makes the folder when it is missing. Throws when anybody else could read or change what lies there. */
export function ensurePrivateFolder(fs: FileSystem, folder: string): void {
  fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER });
  const status = fs.lstatSync(folder);
  const isOwn = process.getuid === undefined || status.uid === process.getuid();
  if (!status.isDirectory() || !isOwn || (status.mode & OTHERS) !== 0) {
    throw new Error(`Private directory required: ${folder} is for the user who runs this alone (chown, chmod 700)`);
  }
}
