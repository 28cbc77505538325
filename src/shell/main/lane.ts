import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { attemptAsync, messageOf } from '../../base/answer.ts';
import { yieldToLoop } from '../../base/main/loop.ts';
import type { FileSystem } from '../../base/main/services.ts';
import { pieceEnd } from '../../base/text-changes.ts';
import { type Encoded, encode } from '../values.ts';
import type { Delivery } from '../wire.ts';
import { toLines } from './lines.ts';
import { browserFolderOf } from './switches.ts';
import type { World } from './world.ts';

const LARGEST_BY_PIPE = 256 * 1024;
const TEXT_PIECE = 2 ** 20;
const LONGEST_LIST_AT_ONCE = 64;

export const laneFolderOf = (profile: string) => join(browserFolderOf(profile), 'lane');

const isLarge = ({ text, blobs }: Encoded) =>
  blobs.reduce((size, blob) => size + blob.length, text.length) > LARGEST_BY_PIPE;

/** Encodes a long list in slices: the messages of a long chat would hold the loop for a third of a second. */
async function encodeListReply(id: number, list: unknown[]): Promise<Encoded> {
  const blobs: Uint8Array[] = [];
  const slices: string[] = [];
  for (let at = 0; at < list.length; ) {
    if (at > 0) await yieldToLoop();
    const texts: string[] = [];
    for (let length = 0; at < list.length && length < LARGEST_BY_PIPE; at++) {
      const { text } = encode(list[at], undefined, blobs);
      texts.push(text);
      length += text.length;
    }
    slices.push(texts.join(','));
  }
  return { text: `["reply",${id},[true,[${slices.join(',')}]]]`, blobs };
}

/**
 * Hands events and replies to one document, in order. A large one goes as a file that the page reads, because the
 * pipe would take seconds over it. Throws when the value cannot be encoded. The elements of a long list in a reply
 * are read a moment later, so a handler must not change what it has answered.
 */
export function createLane(fs: FileSystem, profile: string, world: World): (delivery: Delivery) => void {
  let input: Promise<string | undefined> | undefined;
  let queue: Promise<unknown> = Promise.resolve();
  let queued = 0;

  const byPipe = (lines: string) => void world.call('receive', lines).catch(() => {});

  const refuse = (id: number, failure: unknown) =>
    byPipe(toLines(encode(['reply', id, [false, messageOf(failure)]] satisfies Delivery)));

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

  /**
   * Sends a large value by the pipe after all. A full disk must not cost the page its message, nor leave its promise
   * pending.
   */
  async function withoutFile(encoded: Encoded, replyTo: number | undefined): Promise<void> {
    try {
      await world.call('receive', toLines(encoded));
    } catch (failure) {
      if (replyTo) refuse(replyTo, failure);
    }
  }

  function enqueue(step: () => unknown): void {
    queued++;
    queue = queue.then(step).finally(() => queued--);
  }

  const byFileIfPossible = (encoded: Encoded, replyTo?: number) =>
    byFile(encoded).catch(() => withoutFile(encoded, replyTo));

  async function replyWithList(id: number, list: unknown[]): Promise<void> {
    try {
      const encoded = await encodeListReply(id, list);
      if (isLarge(encoded)) await byFileIfPossible(encoded, id);
      else byPipe(toLines(encoded));
    } catch (failure) {
      refuse(id, failure);
    }
  }

  return (delivery) => {
    const replyTo = delivery[0] === 'reply' ? delivery[1] : undefined;
    const answer = delivery[0] === 'reply' && delivery[2][1];
    if (replyTo && Array.isArray(answer) && answer.length > LONGEST_LIST_AT_ONCE) {
      const list = [...answer];
      return enqueue(() => replyWithList(replyTo, list));
    }
    const { text, blobs } = encode(delivery);
    if (isLarge({ text, blobs })) {
      // The sender may change its bytes as soon as this returns.
      const copy = { text, blobs: blobs.map((blob) => blob.slice()) };
      return enqueue(() => byFileIfPossible(copy, replyTo));
    }
    const lines = toLines({ text, blobs });
    if (queued > 0) enqueue(() => byPipe(lines));
    else byPipe(lines);
  };
}
