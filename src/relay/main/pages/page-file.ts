// The files of the web server's pages. That program alone writes them, whole and with a copy beside each. They are read
// anew for each turn that cites something, and may hold megabytes.
import { join, resolve } from 'node:path';
import { attemptAsync, messageOf } from '../../../base/answer.ts';
import { type Fields, isRecord, parseJson, recordOf } from '../../../base/json.ts';
import { yieldToLoop } from '../../../base/main/loop.ts';
import { type Pause, pacing } from '../../../base/main/pace.ts';
import { isMissing, readForeignFile } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { KiB, MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { isWithinReach, zuvPaths } from '../../../workspaces/main/index.ts';
import type { Known } from './references.ts';

const DATOS_MAX = 8 * MiB;
const MAX_DISCO = DATOS_MAX + 64 * KiB;

const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;

export interface PageFormat {
  /** The file's name, without its ending. */
  name: 'notas' | 'flujos';
  /** What is wrong with the file's data; empty when nothing is. It fills `known` with the list. */
  fault(datos: Fields, known: Known, pause: Pause): Promise<string>;
}

export interface PageList {
  /** Null when nobody can tell what it holds. */
  items: Known | null;
  /** "copy" when the file itself could not be used, "away" when the data root is not there. */
  state: 'whole' | 'copy' | 'away' | 'unread';
  file: string;
  /** Where the list comes from: the file or its copy. */
  source: string;
}

/** What stands at a path itself, also when it is a link. */
async function kindOf(fs: FileSystem, path: string): Promise<'folder' | 'other' | 'none'> {
  try {
    return (await fs.promises.lstat(path)).isDirectory() ? 'folder' : 'other';
  } catch (failure) {
    return isMissing(failure) ? 'none' : 'other';
  }
}

const revDisco = (rev: unknown) =>
  typeof rev === 'string' ? UUID.test(rev) : Number.isSafeInteger(rev) && Number(rev) > 0;

/** Whether the data could be saved again. JSON that is written anew takes no more room than before. */
const seSerializa = (datos: Fields, text: string) =>
  Buffer.byteLength(text) <= DATOS_MAX || Buffer.byteLength(JSON.stringify(datos)) <= DATOS_MAX;

export async function readPage(context: MainContext, root: string, format: PageFormat): Promise<PageList> {
  const { fs, clock } = context.services;
  const { name } = format;
  const { data } = zuvPaths(resolve(root));
  const folder = join(data, 'paginas');
  const file = join(folder, `${name}.json`);
  const copy = `${file}.bak`;

  async function parse(text: string): Promise<Known> {
    const { rev, datos } = recordOf(parseJson(text));
    // Each step of such a text holds up the main loop on its own, never two of them in a row.
    await yieldToLoop();
    if (!revDisco(rev) || !isRecord(datos)) throw new Error('formato no válido');
    const known: Known = new Map();
    const fault = await format.fault(datos, known, pacing(clock));
    if (fault) throw new Error(fault);
    if (!seSerializa(datos, text)) throw new Error('demasiado grande');
    return known;
  }

  /** Whether the file is not there, and its list so empty. A link that leads nowhere is no absence. */
  async function ausente(path: string): Promise<boolean> {
    const kinds = await Promise.all([path, folder, data].map((each) => kindOf(fs, each)));
    return kinds[0] === 'none' && (kinds.find((kind) => kind !== 'none') ?? 'folder') === 'folder';
  }

  async function una(path: string): Promise<Known | 'absent' | 'unreadable'> {
    try {
      const bytes = await readForeignFile(fs, path, MAX_DISCO);
      if (!bytes) throw new Error('demasiado grande, o no es un archivo normal');
      const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
      await yieldToLoop();
      return await parse(text);
    } catch (failure) {
      if (isMissing(failure) && (await ausente(path))) return 'absent';
      context.logError(`${path}: ${messageOf(failure).slice(0, 200)}`);
      return 'unreadable';
    }
  }

  // Whoever touches a drive that does not answer hangs.
  if (!isWithinReach(context, root)) return { items: null, state: 'away', file, source: file };
  const kinds = await Promise.all([data, folder].map((each) => kindOf(fs, each)));
  if (kinds.includes('other')) return { items: null, state: 'unread', file, source: file };

  const own = await una(file);
  if (own instanceof Map) return { items: own, state: 'whole', file, source: file };
  const kept = await una(copy);
  if (kept instanceof Map) return { items: kept, state: 'copy', file, source: copy };
  if (own !== 'absent' || kept !== 'absent') return { items: null, state: 'unread', file, source: file };
  const isThere = await attemptAsync(async () => (await fs.promises.stat(root)).isDirectory());
  return { items: isThere ? new Map() : null, state: isThere ? 'whole' : 'away', file, source: file };
}
