// Files on their way from a browser. They come in pieces, ahead of the input that hands them to the page: no other has to
// wait for their bytes, and a line that breaks costs one piece.
import { createHash, type Hash } from 'node:crypto';
import type { Cancel, Clock } from '../../../base/clock.ts';
import { UPLOAD_MAX } from '../../protocol/uploads.ts';
import { waits } from '../waits.ts';
import { refuse } from './failure.ts';

/** How many bytes are kept of all files together. */
const BYTES_MAX = 4 * UPLOAD_MAX;

const LOST = 'El servidor ya no tiene el comienzo del archivo. Adjúntalo otra vez.';

interface Arrival {
  pieces: Buffer[];
  size: number;
  hash: Hash;
  forget: Cancel;
}

export function createArrivals(clock: Clock) {
  /** The files on their way. The one that has been quiet for longest comes first. */
  const arrivals = new Map<string, Arrival>();

  function drop(key: string): void {
    arrivals.get(key)?.forget();
    arrivals.delete(key);
  }

  function makeRoom(): void {
    let bytes = [...arrivals.values()].reduce((sum, { size }) => sum + size, 0);
    for (const [key, { size }] of arrivals) {
      if (bytes <= BYTES_MAX) return;
      bytes -= size;
      drop(key);
    }
  }

  return {
    drop,

    /** Takes a piece, before which so many bytes come as `ahead` tells. Answers how many are here now. */
    add(key: string, ahead: number, piece: Buffer): number {
      const arrival = arrivals.get(key) ?? { pieces: [], size: 0, hash: createHash('sha256'), forget() {} };
      if (ahead > arrival.size) refuse(409, LOST);
      // The answer to an earlier piece may have been lost, and it comes again.
      if (ahead === arrival.size) {
        arrival.pieces.push(piece);
        arrival.size += piece.length;
        arrival.hash.update(piece);
      }
      drop(key);
      arrivals.set(key, arrival);
      arrival.forget = clock.after(waits.upload, () => arrivals.delete(key));
      makeRoom();
      return arrival.size;
    },

    /** Joins the whole file, which stays until it is dropped. */
    take(key: string, size: number): { bytes: Buffer; sha256: string } {
      const arrival = arrivals.get(key);
      if (arrival?.size !== size) return refuse(409, LOST);
      return { bytes: Buffer.concat(arrival.pieces), sha256: arrival.hash.copy().digest('hex') };
    },
  };
}
