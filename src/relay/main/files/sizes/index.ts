// The disk space of the folders that a listing shows. A listing starts a measurement of the whole root when the last one
// is old, and never waits for it.
import { attempt, attemptAsync } from '../../../../base/answer.ts';
import { MINUTE } from '../../../../base/durations.ts';
import { recordOf, recordsOf, textOf } from '../../../../base/json.ts';
import type { Services } from '../../../../base/main/services.ts';
import type { FilesAnswer } from '../records.ts';
import { type CachedSizes, cacheFile, leeCache, writeSizes } from './cache.ts';
import { TAM_CMD } from './command.ts';
import { isSize } from './folders.ts';
import { type Measurement, mide } from './measurement.ts';

const CADA = 30 * MINUTE;
const ROOTS_MAX = 4;

interface RootSizes {
  /** When the last measurement ended, also one that does not count; 0 for never. */
  at: number;
  shown?: CachedSizes;
  running?: Measurement;
  /** Settles once the sizes that an earlier engine left have been read. */
  isRead: Promise<void>;
}

export interface SizesParts {
  services: Pick<Services, 'fs' | 'spawn' | 'clock' | 'platform'>;
  /** Where the last measurements are kept. */
  cacheFolder: string;
  command?: string[];
}

/** The root that was listed; undefined for any other operation, and for one that failed. */
function listedRoot(request: unknown, answer: FilesAnswer): string | undefined {
  const { op, root } = recordOf(request);
  const isListing = op === 'list' && answer.ok && Array.isArray(answer.items);
  return isListing && typeof root === 'string' && root.startsWith('/') ? root : undefined;
}

export function tamanosCarpetas({ services, cacheFolder, command = TAM_CMD(services.platform) }: SizesParts) {
  const { fs, clock } = services;
  const TAM = new Map<string, RootSizes>();
  let isOver = false;
  let hasToldOfDisk = false;

  async function diskSize(root: string): Promise<number> {
    const status = await attemptAsync(() => fs.promises.statfs(root));
    const total = status ? status.bsize * status.blocks : 0;
    if (isSize(total) && total > 0) return total;
    if (!hasToldOfDisk) console.error('[archivos] no se pudo leer el tamaño del disco: la columna GB/% no se muestra');
    hasToldOfDisk = true;
    return 0;
  }

  function add(root: string): RootSizes {
    const isRead = leeCache(services, cacheFile(cacheFolder, root), root).then((cached) => {
      state.shown = cached;
      state.at = cached?.at ?? 0;
    });
    const state: RootSizes = { at: 0, isRead };
    TAM.set(root, state);
    return state;
  }

  async function measure(root: string, state: RootSizes): Promise<void> {
    state.running = attempt(() => mide(services, command, root));
    const measured = await state.running?.done;
    const total = measured ? await diskSize(root) : 0;
    state.running = undefined;
    state.at = clock.now();
    if (!measured || total === 0) return;
    state.shown = { ...measured, at: state.at, total };
    await writeSizes(services, cacheFile(cacheFolder, root), root, state.shown);
  }

  async function estado(root: string): Promise<RootSizes | undefined> {
    const state = TAM.get(root) ?? (TAM.size < ROOTS_MAX ? add(root) : undefined);
    await state?.isRead;
    if (!state || state.running || isOver) return state;
    const since = clock.now() - state.at;
    // The clock may have gone back.
    if (since >= CADA || since < 0) void attemptAsync(() => measure(root, state));
    return state;
  }

  async function enriched(root: string, folder: string, answer: FilesAnswer & { ok: true }): Promise<FilesAnswer> {
    const state = await estado(root);
    const { shown } = state ?? {};
    const names = folder.split('/').filter(Boolean);
    const items = recordsOf(answer.items).map((item) => {
      const du = item.dir === true ? shown?.sizes.map.get([...names, item.name].join('/')) : undefined;
      return du === undefined ? item : { ...item, du };
    });
    return {
      ...answer,
      items,
      disco: shown?.total ?? 0,
      tamAt: shown?.at ?? 0,
      tamParcial: shown?.parcial ?? false,
      tamCalculando: state?.running !== undefined,
    };
  }

  return {
    /** Adds the known sizes to a listing's answer. Any other answer stays as it is. */
    async pon(request: unknown, answer: FilesAnswer): Promise<FilesAnswer> {
      const root = listedRoot(request, answer);
      if (root === undefined || !answer.ok) return answer;
      return (await attemptAsync(() => enriched(root, textOf(recordOf(request).p), answer))) ?? answer;
    },

    end(): void {
      isOver = true;
      for (const { running } of TAM.values()) running?.end();
    },
  };
}
