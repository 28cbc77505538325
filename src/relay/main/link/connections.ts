// Who may speak to the engine: one web server at a time, which knows the token.
import { createHash, timingSafeEqual } from 'node:crypto';
import type { Socket } from 'node:net';
import { messageOf } from '../../../base/answer.ts';
import type { Clock } from '../../../base/clock.ts';
import { type Fields, parseJson, recordOf, textOf } from '../../../base/json.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';
import { createLines } from './lines.ts';

const STRANGERS_MAX = 8;
/** In characters, without the line's end. */
const LONGEST_HELLO = 4096;
const LINE_MAX = 256 * MiB;

/** How much may wait for a web server that does not read: above `events` it misses events, above `all` its line ends. */
export const backlog = { events: 64 * MiB, all: 512 * MiB };

export interface ConnectionsPorts {
  clock: Clock;
  /** The token's SHA-256. The engine never has the token, for its agents can read whatever it can. */
  tokenHash: Buffer;
  /** A web server has come in, and nothing was written to it yet. */
  greet(): void;
  /** A hello came with another token. The other side learns nothing of it. */
  refused(): void;
  serve(frame: Fields): void;
  logError(line: string): void;
}

export interface Connections {
  accept(socket: Socket): void;
  /** Sends one frame, as JSON. It is lost while nobody is connected. */
  write(text: string): void;
  /** Sends a frame that may also be lost while too much waits. */
  writeEvent(text: string): void;
  /** Sends many frames, as fast as they are read. Does nothing while an earlier call still takes from its `texts`. */
  pour(texts: Iterable<string>): Promise<void>;
}

export function createConnections({
  clock,
  tokenHash,
  greet,
  refused,
  serve,
  logError,
}: ConnectionsPorts): Connections {
  let client: Socket | undefined;
  let pouredTo: Socket | undefined;
  let strangers = 0;

  const isKnown = (token: unknown) => timingSafeEqual(createHash('sha256').update(textOf(token)).digest(), tokenHash);

  function cutOff(reason: string): void {
    logError(`the web server was cut off: ${reason}`);
    client?.destroy();
  }

  function write(text: string): void {
    if (!client?.writable) return;
    client.write(`${text}\n`);
    if (client.writableLength > backlog.all) cutOff('it does not read what it asked for');
  }

  function accept(socket: Socket): void {
    if (strangers >= STRANGERS_MAX) {
      socket.destroy();
      return;
    }
    const cut = createLines();
    const cancel = clock.after(waits.hello, () => socket.destroy());
    let isStranger = true;
    strangers++;

    function noStranger(): void {
      if (isStranger) strangers--;
      isStranger = false;
      cancel();
    }

    function take(line: string): void {
      const value = parseJson(line);
      const frame = recordOf(value);
      if (value === undefined) {
        socket.destroy();
      } else if (!isStranger) {
        try {
          serve(frame);
        } catch (failure) {
          // A frame that nests too deeply, for instance, must not end the engine and its agents.
          logError(`a frame of the web server could not be served: ${messageOf(failure)}`);
        }
      } else if (frame.t !== 'hello') {
        socket.destroy();
      } else if (isKnown(frame.token)) {
        noStranger();
        const before = client;
        client = socket;
        before?.destroy();
        greet();
      } else {
        socket.destroy();
        refused();
      }
    }

    socket.on('error', () => {});
    socket.on('close', () => {
      noStranger();
      if (client === socket) client = undefined;
    });
    socket.setEncoding('utf8').on('data', (piece: string) => {
      const lines = cut(piece, isStranger ? LONGEST_HELLO : LINE_MAX);
      if (!lines && socket === client) cutOff(`it sent a line of more than ${LINE_MAX} characters`);
      else if (!lines) socket.destroy();
      // Any of them may end the connection.
      for (const line of lines ?? []) if (!socket.destroyed) take(line);
    });
  }

  return {
    accept,
    write,
    writeEvent(text) {
      if (client && client.writableLength <= backlog.events) write(text);
    },
    async pour(texts) {
      const reader = client;
      if (!reader?.writable || reader === pouredTo) return;
      pouredTo = reader;
      for (const text of texts) {
        const sent = new Promise<void>((done) => reader.write(`${text}\n`, () => done()));
        if (reader.writableLength > backlog.events) await sent;
        if (!reader.writable) return;
      }
      pouredTo = undefined;
    },
  };
}
