import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { attemptAsync, messageOf } from '../../base/answer.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { type Encoded, encode } from '../values.ts';
import { type Delivery, pieceEnd } from '../wire.ts';
import { toLines } from './lines.ts';
import { browserFolderOf } from './switches.ts';
import type { World } from './world.ts';

const LARGEST_BY_PIPE = 256 * 1024;
const TEXT_PIECE = 2 ** 20;

export const laneFolderOf = (profile: string) => join(browserFolderOf(profile), 'lane');

/**
 * Hands events and replies to one document, in order. A large one goes as a file that the page reads, because the
 * pipe would take seconds over it. Throws when the value cannot be encoded.
 */
export function createLane(fs: FileSystem, profile: string, world: World): (delivery: Delivery) => void {
  let input: Promise<string | undefined> | undefined;
  let queue: Promise<unknown> = Promise.resolve();
  let queued = 0;

  const byPipe = (lines: string) => void world.call('receive', lines).catch(() => {});

  async function byFile({ text, blobs }: Encoded): Promise<void> {
    const file = join(laneFolderOf(profile), randomUUID());
    let textSize = 0;
    function* contents() {
      for (let start = 0, end = 0; start < text.length; start = end) {
        end = pieceEnd(text, start, TEXT_PIECE);
        const bytes = Buffer.from(text.slice(start, end));
        textSize += bytes.length;
        yield bytes;
      }
      yield* blobs;
    }
    try {
      await fs.promises.writeFile(file, contents(), { mode: 0o600 });
      input ??= world.handle('laneInput');
      await world.page.send('DOM.setFileInputFiles', { files: [file], objectId: await input });
      await world.call(
        'receiveFile',
        textSize,
        blobs.map((blob) => blob.length),
      );
    } finally {
      void attemptAsync(() => fs.promises.unlink(file));
    }
  }

  /** A full disk must not cost the page its message, nor leave its promise pending. */
  async function withoutFile(encoded: Encoded, replyTo: number | undefined): Promise<void> {
    try {
      await world.call('receive', toLines(encoded));
    } catch (failure) {
      if (replyTo) byPipe(toLines(encode(['reply', replyTo, [false, messageOf(failure)]] satisfies Delivery)));
    }
  }

  function enqueue(step: () => unknown): void {
    queued++;
    queue = queue.then(step).finally(() => queued--);
  }

  return (delivery) => {
    const { text, blobs } = encode(delivery);
    if (blobs.reduce((size, blob) => size + blob.length, text.length) > LARGEST_BY_PIPE) {
      // The sender may change its bytes as soon as this returns.
      const copy = { text, blobs: blobs.map((blob) => blob.slice()) };
      const replyTo = delivery[0] === 'reply' ? delivery[1] : undefined;
      return enqueue(() => byFile(copy).catch(() => withoutFile(copy, replyTo)));
    }
    const lines = toLines({ text, blobs });
    if (queued > 0) enqueue(() => byPipe(lines));
    else byPipe(lines);
  };
}
