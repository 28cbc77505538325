// One browser that watches. On a slow line it gets fewer states, and always the newest.
import type { ServerResponse } from 'node:http';
import { constants } from 'node:zlib';
import { createStatePacker } from './packing.ts';
import type { State } from './snapshots.ts';

export interface Stream {
  token: string;
  /** Whether anybody still hears it. */
  isLive(): boolean;
  /**
   * Sends a state. It waits for the one before, and gives way to a newer one meanwhile. A state that was told last is
   * not told again. True when it has begun to go out.
   */
  tell(state: State): boolean;
  /** Sends a line that changes nothing in what the browser knows. */
  note(text: string): void;
  /** How many bytes the line has yet to take. */
  backlog(): number;
  /** Whether the line has to drain before it takes more. */
  isFull(): boolean;
  end(): void;
}

const isSame = (one: State, other: State) =>
  one.length === other.length &&
  one.every((piece, at) => piece === other[at] || Buffer.compare(piece, other[at] as Uint8Array) === 0);

export function openStream(response: ServerResponse, token: string, isPacked: boolean): Stream {
  const packer = isPacked ? createStatePacker() : undefined;
  response.writeHead(200, {
    'Content-Type': 'text/event-stream',
    Connection: 'keep-alive',
    'X-Accel-Buffering': 'no',
    ...(isPacked && { 'Content-Encoding': 'br' }),
  });
  let last: State | undefined;
  let next: State | undefined;
  /**
   * How many texts are on their way into the line. They belong to one state, so a line that stands still piles nothing
   * up.
   */
  let unsent = 0;
  let turn = 0;

  packer?.on('data', (piece: Buffer) => send(piece));
  packer?.on('end', () => response.end());
  packer?.on('error', () => response.destroy());
  response.once('close', () => packer?.destroy());

  function passed(): void {
    unsent--;
    goOn();
  }

  function send(piece: string | Uint8Array): void {
    unsent++;
    response.write(piece, passed);
  }

  function write(...pieces: (string | Uint8Array)[]): void {
    if (!packer) {
      pieces.forEach(send);
      return;
    }
    unsent++;
    for (const piece of pieces) packer.write(piece);
    packer.flush(constants.BROTLI_OPERATION_FLUSH, passed);
  }

  function goOn(): boolean {
    if (unsent > 0 || next === undefined) return false;
    const state = next;
    next = undefined;
    if (last && isSame(last, state)) return false;
    last = state;
    write('event: state\ndata: ', ...state, '\n\n');
    return true;
  }

  write(': connected\n\n');
  return {
    token,
    isLive: () => !response.destroyed && !response.writableEnded,
    tell(state) {
      next = state;
      // An unpacked state goes out whole, so every second one has to do.
      return packer || turn++ % 2 === 0 ? goOn() : false;
    },
    note(text) {
      if (unsent === 0) write(text);
    },
    backlog: () => response.writableLength + (packer?.writableLength ?? 0),
    isFull: () => response.writableNeedDrain,
    end() {
      next = undefined;
      // What is still on its way is for nobody any more.
      if (unsent > 0) response.destroy();
      else if (packer) packer.end();
      else response.end();
    },
  };
}
