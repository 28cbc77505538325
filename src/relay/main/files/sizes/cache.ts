// The last measurement of a root, in the profile. Agents run as the same user and could change the file, so it is a hint:
// whatever is odd about it only means that no sizes show until the next measurement.
import { dirname, join } from 'node:path';
import { attemptAsync } from '../../../../base/answer.ts';
import { parseJson, parseJsonList, recordOf } from '../../../../base/json.ts';
import { sha256Hex } from '../../../../base/main/hash.ts';
import { pacing } from '../../../../base/main/pace.ts';
import { readForeignFile } from '../../../../base/main/read.ts';
import type { Services } from '../../../../base/main/services.ts';
import { PRIVATE_FOLDER, replaceDurably } from '../../../../base/main/write.ts';
import { KiB, MiB } from '../../../../base/sizes.ts';
import { createFolderSizes, type FolderSizes, isListed, isSize, MAX } from './folders.ts';

const CACHE_MAX = 32 * MiB;
/** How many bytes are read or written at a time, so that the main loop goes on. */
const PIECE = 256 * KiB;

/**
 * What stands before the list, and between its pairs. Neither can stand inside a text of JSON, where quotation marks
 * and line breaks are escaped.
 */
const LIST = ',"e":[';
const NEXT_PAIR = ',\n';
const END = ']}';

type Outside = Pick<Services, 'fs' | 'clock' | 'platform'>;

export interface CachedSizes {
  at: number;
  total: number;
  parcial: boolean;
  sizes: FolderSizes;
}

export const cacheFile = (folder: string, root: string) => join(folder, `tamanos-${sha256Hex(root).slice(0, 16)}.json`);

/** Reads a list of sizes. Undefined when it is damaged or too long. */
async function sizesIn({ clock }: Outside, list: Buffer): Promise<FolderSizes | undefined> {
  const pause = pacing(clock);
  const sizes = createFolderSizes();
  let count = 0;
  for (let from = 0; from < list.length; ) {
    const cut = list.indexOf(NEXT_PAIR, from + PIECE);
    const end = cut < 0 ? list.length : cut;
    const pairs = parseJsonList(`[${list.toString('utf8', from, end)}]`);
    count += pairs?.length ?? 0;
    if (!pairs || count > MAX) return undefined;
    for (const pair of pairs) {
      const [path, bytes] = Array.isArray(pair) ? pair : [];
      if (typeof path === 'string' && isListed(path) && isSize(bytes)) sizes.add(path, bytes);
    }
    from = end + NEXT_PAIR.length;
    await pause();
  }
  return sizes;
}

export function leeCache(outside: Outside, file: string, root: string): Promise<CachedSizes | undefined> {
  return attemptAsync(async () => {
    const content = await readForeignFile(outside.fs, file, CACHE_MAX);
    const start = content?.indexOf(LIST) ?? -1;
    if (!content || start < 0 || content.toString('utf8', content.length - END.length) !== END) return undefined;
    const { root: owner, at, total, parcial } = recordOf(parseJson(`${content.toString('utf8', 0, start)}}`));
    const isMeant = owner === root && typeof at === 'number' && at <= outside.clock.now();
    if (!isMeant || !isSize(total) || total === 0) return undefined;
    const sizes = await sizesIn(outside, content.subarray(start + LIST.length, -END.length));
    return sizes?.map.has('') ? { at, total, parcial: parcial === true, sizes } : undefined;
  });
}

function* piecesOf(head: string, sizes: FolderSizes): Generator<string> {
  let piece = head;
  let room = CACHE_MAX - Buffer.byteLength(head + END);
  for (const entry of sizes.entries()) {
    const pair = `${piece === head ? '' : NEXT_PAIR}${JSON.stringify(entry)}`;
    room -= Buffer.byteLength(pair);
    if (room < 0) break;
    piece += pair;
    if (piece.length < PIECE) continue;
    yield piece;
    piece = '';
  }
  yield piece + END;
}

/** Keeps a measurement for the next engine. A failure leaves the file as it was. */
export async function writeSizes(outside: Outside, file: string, root: string, measured: CachedSizes): Promise<void> {
  const { at, total, parcial, sizes } = measured;
  const head = JSON.stringify({ root, at, total, parcial }).slice(0, -1) + LIST;
  await attemptAsync(async () => {
    await outside.fs.promises.mkdir(dirname(file), { recursive: true, mode: PRIVATE_FOLDER });
    await replaceDurably(outside, file, piecesOf(head, sizes));
  });
}
