// Files of the data root that the page shows or the application opens. A browser never names one: it gets an address
// that stands for it, and the file is looked at again at each use, because agents work beside it.
import type { Stats } from 'node:fs';
import { basename, dirname, extname, join, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { attempt } from '../../../base/answer.ts';
import { openFolderWithoutLinks } from '../../../base/main/open-folder.ts';
import type { Services } from '../../../base/main/services.ts';
import { createHandles, HANDLES_MAX } from '../handles.ts';

const PRIVATE_NAMES = new Set([
  '.ssh',
  '.git',
  '.codex',
  '.claude',
  '.gemini',
  '.grok',
  '.task-runs',
  '.zuv-keyseed',
  '.env',
  'Application Support',
]);
const PRIVATE_FILE = /^(auth|credentials?|vault-keys|vault-shares|subscriptions-api|claude-oauth)(\.|$)/i;

const TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.mp3': 'audio/mpeg',
  '.mp4': 'video/mp4',
  '.pdf': 'application/pdf',
  '.txt': 'text/plain; charset=utf-8',
};

export const typeOf = (file: string) => TYPES[extname(file).toLowerCase()] ?? 'application/octet-stream';

function isPrivate(file: string): boolean {
  const names = file.split(sep);
  const isHidden = (name: string, at: number) =>
    PRIVATE_NAMES.has(name) || (name === '.zuv' && names[at + 1] !== 'attachments');
  return names.some(isHidden) || PRIVATE_FILE.test(basename(file));
}

export interface OpenResource {
  fd: number;
  status: Stats;
  file: string;
}

type Needs = Pick<Services, 'fs' | 'platform'>;

export function createResources(services: Needs, givenRoots: readonly string[], limit = HANDLES_MAX) {
  const { fs, platform } = services;
  const roots = givenRoots.map((root) => fs.realpathSync(root));
  const files = createHandles(limit);
  /** The ids by the addresses in the page, which shows the same ones again and again. */
  const shown = new Map<string, string>();

  /** The real path of a file that may be served. */
  function checked(given: string): string {
    const file = fs.realpathSync(given);
    if (!roots.some((root) => file.startsWith(root === sep ? root : root + sep))) {
      throw new Error('resource outside owner roots');
    }
    if (!fs.lstatSync(file).isFile()) throw new Error('resource is not a file');
    if (isPrivate(file)) throw new Error('private resource');
    return file;
  }

  const issue = (given: string) => files.issue(checked(given));

  return {
    issue,

    /** The address in place of a file's own in the page. */
    addressFor(address: string): string | undefined {
      if (!/^file:/i.test(address)) return undefined;
      let id = shown.get(address);
      if (!files.pathOf(id)) {
        // The page leaves these signs of a name as they are.
        const encoded = address.replaceAll('#', '%23').replaceAll('?', '%3F');
        id = attempt(() => issue(fileURLToPath(encoded)));
        if (shown.size >= limit) shown.clear();
        if (id) shown.set(address, id);
      }
      return id && `/resource/${id}`;
    },

    /**
     * Opens the file, which the caller closes. No link on the way is followed, whoever may have put one there
     * meanwhile.
     */
    open(id: string): OpenResource {
      const known = files.pathOf(id);
      if (!known) throw new Error('unknown resource');
      if (platform !== 'linux') throw new Error('Web resource serving requires the Linux worker');
      const file = checked(known);
      const folder = openFolderWithoutLinks(services, dirname(file));
      try {
        const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = fs.constants;
        const fd = fs.openSync(join(folder.path, basename(file)), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
        const status = fs.fstatSync(fd);
        if (status.isFile()) return { fd, status, file };
        fs.closeSync(fd);
        throw new Error('resource is not a regular file');
      } finally {
        folder.close();
      }
    },
  };
}

export type Resources = ReturnType<typeof createResources>;
