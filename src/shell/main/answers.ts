import { attemptAsync } from '../../base/answer.ts';
import { pieceEnd } from '../../base/text-changes.ts';
import { ANSWER_PIECE, Mark } from '../wire.ts';
import type { Session } from './pipe.ts';

const PIECES_UNDER_WAY = 4;

function* piecesOf(text: string): Generator<string> {
  for (let start = 0, end = 0; start < text.length; start = end) {
    end = pieceEnd(text, start, ANSWER_PIECE);
    yield (end < text.length ? Mark.more : Mark.last) + text.slice(start, end);
  }
}

/**
 * Hands an answer to a blocked page, piece by piece. False when its worker could not be reached to the end. `taken`
 * runs for every piece that the worker is done with.
 */
export async function answerByWorker(worker: Session, call: number, answer: string, taken: () => void) {
  const underWay: Promise<unknown>[] = [];
  for (const piece of piecesOf(answer)) {
    const expression = `put(${call},'${Buffer.from(piece).toString('base64')}')`;
    const sent = worker.send('Runtime.evaluate', { expression }).finally(taken);
    underWay.push(attemptAsync(() => sent));
    if (underWay.length > PIECES_UNDER_WAY && !(await underWay.shift())) return false;
  }
  return (await Promise.all(underWay)).every(Boolean);
}

/** Answers that a blocked page fetches. Its fetch and its request come by different roads, in either order. */
export interface Counter {
  leave(ticket: string, answer: string): void;
  /** The answer went another way: a fetch that waits for it gets an empty piece. */
  withdraw(ticket: string): void;
  nextPiece(ticket: string): Promise<string>;
}

export function createCounter(): Counter {
  const places = new Map<string, { pieces: Promise<Generator<string>>; fill(pieces: Generator<string>): void }>();

  function placeOf(ticket: string) {
    let place = places.get(ticket);
    if (!place) {
      let fill: (pieces: Generator<string>) => void = () => {};
      const pieces = new Promise<Generator<string>>((resolve) => {
        fill = resolve;
      });
      place = { pieces, fill };
      places.set(ticket, place);
    }
    return place;
  }

  return {
    leave: (ticket, answer) => placeOf(ticket).fill(piecesOf(answer)),
    withdraw: (ticket) => places.get(ticket)?.fill(piecesOf('')),
    async nextPiece(ticket) {
      const piece: string = (await placeOf(ticket).pieces).next().value ?? '';
      if (piece[0] !== Mark.more) places.delete(ticket);
      return piece;
    },
  };
}
