// The loops on disk. The page sends its whole list at each save, so a file is replaced only while it holds what was last
// read or written here. Any other may hold loops that the page has never seen.
import { dirname } from 'node:path';
import { type Answer, attempt, codeOf } from '../../base/answer.ts';
import { isRecord, parseJsonList } from '../../base/json.ts';
import { flushFolderAsync } from '../../base/main/flush.ts';
import { openFolderWithoutLinks } from '../../base/main/open-folder.ts';
import { isMissing, readFileBounded } from '../../base/main/read.ts';
import { MiB } from '../../base/sizes.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { EXACT, stampOf } from '../../conversations/main/identity.ts';
import { type Damage, keepDamaged } from '../../conversations/main/keep-damaged.ts';
import { desktopWriter, writeDurableFile } from '../../conversations/main/replace.ts';
import { zuvPaths } from '../../workspaces/main/index.ts';
import { keepOutOfCommits } from '../../workspaces/main/links/commits.ts';
import type { LoopsSaved, LoopsSaveRequest, LoopsUnsaved } from '../channels.ts';
import type { StoredLoop } from '../records.ts';
import { type Scope, type ScopeName, scopesOf } from './scopes.ts';

const FILE_MAX = 16 * MiB;

const NOT_SAVED = 'No se pudo guardar el estado de bucles';

/** Models of a house that no longer exists. */
const RETIRED = /^opencode:/;

interface Known {
  text: string;
  /** The stamp of the file when it was last found to hold the text. */
  stamp?: string;
  /** It is no list of loops, and has no copy yet. */
  damage?: Damage;
  /** The load that has first found it. */
  load?: number;
}

/** The file holds something else than what is known of it. */
class Unread extends Error {}

const nameOf = (folder: string | null | undefined): ScopeName => folder || null;

export function createLoopFiles(context: MainContext) {
  const { services, modes } = context;
  const { fs } = services;
  const replaceFile = modes.ZUV_WEB_MODE ? writeDurableFile : desktopWriter(context);
  /** What is known of each file, by the id of its scope. Nothing for one that is missing or could not be read. */
  const known = new Map<string, Known>();
  let loads = 0;

  function tellDamage(file: string): void {
    attempt(() => context.sendToPage('loops:damaged'));
    context.logError(`loops file DAMAGED — ${file} (it gets a name of its own before it is replaced)`);
  }

  function read({ id, file }: Scope): StoredLoop[] {
    if (!id) return [];
    const before = known.get(id);
    known.delete(id);
    const found = readFileBounded(fs, file, FILE_MAX);
    if (!found.ok) return [];
    const loops = found.text === '' ? [] : parseJsonList(found.text);
    const load = before?.text === found.text ? before.load : loads + 1;
    if (loops?.every(isRecord)) {
      known.set(id, { text: found.text, load });
      return loops as unknown[] as StoredLoop[];
    }
    known.set(id, { text: found.text, load, damage: before ? (before.damage ?? 'unread') : 'corrupt' });
    if (before?.text !== found.text) tellDamage(file);
    return [];
  }

  async function stampNow(file: string): Promise<string | undefined> {
    try {
      return stampOf(await fs.promises.stat(file, EXACT));
    } catch (failure) {
      if (isMissing(failure)) return undefined;
      throw failure;
    }
  }

  async function refuseUnread(id: string, file: string): Promise<void> {
    const stamp = await stampNow(file);
    if (!stamp) known.delete(id);
    const before = known.get(id);
    if (stamp === before?.stamp) return;
    const found = readFileBounded(fs, file, FILE_MAX);
    if (!before || !found.ok || found.text !== before.text) throw new Unread();
    before.stamp = stamp;
  }

  async function prepareReplacement(id: string, file: string): Promise<void> {
    await refuseUnread(id, file);
    const before = known.get(id);
    if (!before?.damage) return;
    await keepDamaged(services, file, before.damage);
    before.damage = undefined;
  }

  /** Makes the data folder in the scope's own one, and never that itself: a deleted workspace stays deleted. */
  async function makeDataFolder(folder: string): Promise<void> {
    const opened = modes.ZUV_WEB_MODE ? openFolderWithoutLinks(services, folder) : undefined;
    const path = opened?.path ?? folder;
    try {
      await fs.promises.mkdir(zuvPaths(path).data);
      await flushFolderAsync(services, path);
    } catch (failure) {
      if (codeOf(failure) !== 'EEXIST') throw failure;
    } finally {
      opened?.close();
    }
  }

  async function write({ id, isShut, names, folder, file }: Scope, loops: StoredLoop[], heard: number): Promise<void> {
    // Nothing is lost on a drive that has died, and the saves of all others would count as failed for ever.
    if (!id && loops.length === 0 && (isShut || !modes.ZUV_WEB_MODE)) return;
    if (!id) throw new Error(`${folder} cannot be reached`);
    await refuseUnread(id, file);
    const text = JSON.stringify(loops);
    const before = known.get(id);
    if (before?.text === text) return;
    if (before?.load && before.load > heard) throw new Unread();
    const bytes = Buffer.from(text);
    if (bytes.length > FILE_MAX) throw new Error(`${file} could not be read again`);
    try {
      await makeDataFolder(folder);
      // A `git clean -fdx` takes the rules of a workspace away.
      if (!names.includes(null)) attempt(() => keepOutOfCommits(fs, dirname(file)));
      await replaceFile(services, file, {
        pieces: [bytes],
        beforeRename: () => prepareReplacement(id, file),
        renamed: (stamp) => known.set(id, { text, stamp }),
      });
    } catch (failure) {
      const hasLoops = loops.length > 0 || known.has(id);
      // A project that is only to be read, and has none, loses nothing.
      if (modes.ZUV_WEB_MODE || hasLoops || failure instanceof Unread) throw failure;
    }
  }

  return {
    /** Reads the loops of the data root and of these folders. What cannot be read contributes nothing. */
    async load(folders: LoopsSaveRequest['folders']): Promise<StoredLoop[]> {
      const scopes = await scopesOf(context, [null, ...folders.map(nameOf)]);
      // What the page before this one was told of others, this one never hears.
      for (const id of known.keys()) if (!scopes.some((scope) => scope.id === id)) known.delete(id);
      const told = scopes.flatMap((scope) =>
        read(scope).map((loop) => ({
          ...loop,
          folder: scope.names.includes(nameOf(loop.folder)) ? nameOf(loop.folder) : scope.names[0],
          model: RETIRED.test(loop.model ?? '') ? null : loop.model,
        })),
      );
      loads++;
      return told;
    },

    /** How many loads have been answered. */
    loads: () => loads,

    /**
     * Writes the loops into their files. `heard`: the loads that were answered when the page sent this. A page that
     * ends does not wait for one.
     */
    async save({ loops, folders }: LoopsSaveRequest, heard = loads): Promise<Answer<LoopsSaved, LoopsUnsaved>> {
      const ownerOf = (loop: StoredLoop) => nameOf(loop.folder);
      const names = [...folders.map(nameOf), ...loops.map(ownerOf)];
      const scopes = await scopesOf(context, [null, ...names]);
      const unread: ScopeName[] = [];
      let isSaved = true;
      for (const scope of scopes) {
        const held = loops.filter((loop) => scope.names.includes(ownerOf(loop)));
        try {
          await write(scope, held, heard);
        } catch (failure) {
          isSaved = false;
          if (failure instanceof Unread) unread.push(...scope.names);
          // In web mode a pass counts only once all of it is stored.
          if (modes.ZUV_WEB_MODE) break;
        }
      }
      if (!isSaved) return { ok: false, error: NOT_SAVED, unread };
      const reached = new Set(scopes.flatMap(({ id, isShut, names }) => (id || isShut ? names : [])));
      const away = new Set(names.flatMap((folder) => (folder && !reached.has(folder) ? folder : [])));
      return away.size > 0 ? { ok: true, away: [...away] } : { ok: true };
    },
  };
}
