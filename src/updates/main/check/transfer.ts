// What comes from the update server. None of it counts before it is verified, so any failure means "nothing came".
import { createHash } from 'node:crypto';
import type { IncomingMessage } from 'node:http';
import { dirname } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { attemptAsync } from '../../../base/answer.ts';
import { answerTo } from '../../../base/main/https.ts';
import type { Services } from '../../../base/main/services.ts';
import { PRIVATE } from '../../../base/main/write.ts';
import { KiB, MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';

export const ZUV_UPDATE_MAX_ZIP = 600 * MiB;
const TEXT_MAX = 256 * KiB;
/** Room for the archive and for what comes out of it. */
const ROOM_FOR_EACH_BYTE = 3;

const ZUV_UA = ({ version }: Services) => `Telvano/${version} (macOS)`;

interface Limits {
  /** How long an answer may go on without a single byte. */
  silence: number;
  whole: number;
}

/** What `read` makes of an answer of status 200; undefined after any failure. Redirects are not followed. */
function receive<T>(
  services: Services,
  url: string,
  limits: Limits,
  read: (answer: IncomingMessage) => Promise<T>,
): Promise<T | undefined> {
  const limit = new AbortController();
  const { signal } = limit;
  const cancel = services.clock.after(limits.whole, () => limit.abort());
  return attemptAsync(async () => {
    const request = await services.openUpdates(new URL(url), { signal, headers: { 'User-Agent': ZUV_UA(services) } });
    request.setTimeout(limits.silence, () => limit.abort());
    const answer = await answerTo(request);
    if (answer.statusCode !== 200) {
      answer.destroy();
      return undefined;
    }
    const result = await read(answer);
    // A request that is torn down may end its answer early, and as if it were whole.
    signal.throwIfAborted();
    return result;
  }).finally(() => {
    cancel();
    limit.abort();
  });
}

export async function updGetBody(services: Services, url: string): Promise<string | null> {
  const body = await receive(services, url, waits.manifest, async (answer) => {
    let text = '';
    for await (const piece of answer.setEncoding('utf8')) {
      text += piece;
      if (text.length > TEXT_MAX) throw new Error('The manifest is too large');
    }
    return text;
  });
  return body ?? null;
}

async function hasRoomFor({ fs }: Services, folder: string, archive: number): Promise<boolean> {
  const { bavail, bsize } = await fs.promises.statfs(folder);
  return bavail * bsize >= archive * ROOM_FOR_EACH_BYTE;
}

/**
 * Fetches an archive. True when all of it has arrived in `toFile` and has this digest. A part that did arrive stays
 * there.
 */
export async function updDownloadVerify(
  services: Services,
  url: string,
  toFile: string,
  expectSha512: string,
  onFullDisk: () => void,
): Promise<boolean> {
  const isGenuine = await receive(services, url, waits.archive, async (answer) => {
    const announced = Number(answer.headers['content-length']) || 0;
    if (!(await hasRoomFor(services, dirname(toFile), announced))) {
      answer.destroy();
      onFullDisk();
      return false;
    }
    const hash = createHash('sha512');
    let size = 0;
    async function* hashed(pieces: AsyncIterable<Buffer>) {
      for await (const piece of pieces) {
        size += piece.length;
        if (size > ZUV_UPDATE_MAX_ZIP) throw new Error('The update is too large');
        hash.update(piece);
        yield piece;
      }
    }
    await pipeline(answer, hashed, services.fs.createWriteStream(toFile, { mode: PRIVATE }));
    return hash.digest('base64') === expectSha512;
  });
  return isGenuine === true;
}
