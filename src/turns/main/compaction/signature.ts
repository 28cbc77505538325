// Tells whether the first messages of a history are still those that a summary was made of. Signatures are stored, so
// their form must not drift.
import { createHash, type Hash } from 'node:crypto';
import type { Clock } from '../../../base/clock.ts';
import { pacing } from '../../../base/main/pace.ts';
import { KiB } from '../../../base/sizes.ts';
import { pieceEnd } from '../../../base/text-changes.ts';
import { contentOf, type Spoken } from '../../transcript.ts';

const PIECE = 256 * KiB;

/** The first `count` messages of a history, digested. It can go on without reading them again. */
export interface Prefix {
  readonly count: number;
  readonly digest: Hash;
}

export const emptyPrefix = (): Prefix => ({ count: 0, digest: createHash('sha1') });

export const prefixSig = ({ count, digest }: Prefix): string => `${count}:${digest.copy().digest('hex').slice(0, 16)}`;

/** The prefix with the messages that follow it. The main loop goes on meanwhile. */
export async function extendPrefix(clock: Clock, prefix: Prefix, messages: readonly Spoken[]): Promise<Prefix> {
  const pause = pacing(clock);
  const digest = prefix.digest.copy();
  for (const message of messages) {
    const content = contentOf(message);
    digest.update(`${message.role ?? ''}:`);
    let start = 0;
    do {
      const end = pieceEnd(content, start, PIECE);
      digest.update(content.slice(start, end));
      start = end;
      const rest = pause();
      if (rest) await rest;
    } while (start < content.length);
    digest.update('\0');
  }
  return { count: prefix.count + messages.length, digest };
}
