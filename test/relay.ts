// The web server that drives an engine: it keeps the rules of their link, on a line that a test can cut or hold up.
import { randomUUID } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { connect, type Socket } from 'node:net';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { Fields } from '../src/base/json.ts';
import { sha256Hex } from '../src/base/main/hash.ts';
import { createLines } from '../src/relay/main/link/lines.ts';
import { eventually } from './attach.ts';
import type { World } from './world.ts';

export const TOKEN = 'the token of the web server';

export interface Result {
  id: string;
  ok: boolean;
  value?: unknown;
  error?: string;
}

/** Puts the token's digest into the world. */
export function engineLinkOf({ folder }: World) {
  const tokenFile = join(folder, 'engine-token.sha256');
  writeFileSync(tokenFile, `${sha256Hex(TOKEN)}\n`);
  return { socketPath: join(folder, 'engine.sock'), tokenFile };
}

/** The environment that turns a start in this world into an engine. */
export function engineEnv(world: World): Record<string, string> {
  const { socketPath, tokenFile } = engineLinkOf(world);
  return { ZUV_ENGINE: 'relay', ZUV_ENGINE_SOCKET: socketPath, ZUV_ENGINE_TOKEN_FILE: tokenFile };
}

/** One bare connection: what it was told, and whether the other side has closed it. `hear` gets each frame as it comes. */
export function connectTo(socketPath: string, hear = (_frame: Fields) => {}) {
  const frames: Fields[] = [];
  const state = { isClosed: false };
  const cut = createLines();
  const socket: Socket = connect(socketPath);
  socket.on('error', () => {});
  socket.on('close', () => {
    state.isClosed = true;
  });
  socket.setEncoding('utf8').on('data', (piece: string) => {
    for (const line of cut(piece, Number.POSITIVE_INFINITY) ?? []) {
      const frame = JSON.parse(line);
      frames.push(frame);
      hear(frame);
    }
  });
  return {
    socket,
    frames,
    state,
    say: (...given: object[]) => void socket.write(given.map((frame) => `${JSON.stringify(frame)}\n`).join('')),
  };
}

/** The same for a test, with which it ends. */
export function openLine(socketPath: string) {
  const line = connectTo(socketPath);
  onTestFinished(() => void line.socket.destroy());
  return line;
}

export function startWebServer(socketPath: string) {
  let line: ReturnType<typeof openLine> | undefined;
  /** What it still has to know: each is sent again on a new line. */
  const calls = new Map<string, { frame: Fields; settle(result: Result): void }>();
  const orders = new Map<string, { frame: Fields; settle(): void }>();
  const hellos: Fields[] = [];
  const events: Fields[] = [];
  /** How often each result came. */
  const arrivals: Record<string, number> = {};
  const rules = { confirms: true };

  function hear(frame: Fields): void {
    if (frame.t === 'event') events.push(frame);
    if (frame.t === 'sack') {
      orders.get(String(frame.sid))?.settle();
      orders.delete(String(frame.sid));
    }
    if (frame.t !== 'result') return;
    const id = String(frame.id);
    arrivals[id] = (arrivals[id] ?? 0) + 1;
    calls.get(id)?.settle(frame as unknown as Result);
    calls.delete(id);
    if (rules.confirms) line?.say({ t: 'ack', id });
  }

  async function attach(token: string): Promise<Fields> {
    const current = openLine(socketPath);
    let read = 0;
    const hearAll = () => {
      while (line === current && read < current.frames.length) hear(current.frames[read++] ?? {});
    };
    current.say({ t: 'hello', token });
    await eventually('the hello', () => current.frames.length > 0 || current.state.isClosed);
    const [hello] = current.frames;
    if (!hello) throw new Error('There is no engine, or it knows another token.');
    hellos.push(hello);
    line = current;
    hearAll();
    current.socket.on('data', hearAll);
    for (const { frame } of [...calls.values(), ...orders.values()]) current.say(frame);
    return hello;
  }

  return {
    hellos,
    events,
    arrivals,
    rules,
    /** Connects to the engine. After a cut it then asks again for all that it does not know. */
    connect: (token = TOKEN) => eventually('the engine', () => attach(token).catch(() => undefined), 60_000),
    cut() {
      line?.socket.destroy();
      line = undefined;
    },
    isCut: () => line?.state.isClosed ?? true,
    /** What it has asked and nobody has answered yet. */
    asked: () => Array.from(calls.values(), ({ frame }) => frame),
    /** It stays connected and reads nothing more. */
    hang: () => void line?.socket.pause(),
    wake: () => void line?.socket.resume(),
    say: (...frames: object[]) => line?.say(...frames),
    /** Every frame of the present line. */
    frames: () => line?.frames ?? [],
    call(ch: string, args: unknown[], id: string = randomUUID()): Promise<Result> {
      const frame = { t: 'invoke', id, ch, args };
      return new Promise((settle) => {
        calls.set(id, { frame, settle });
        line?.say(frame);
      });
    },
    order(ch: string, args: unknown[], sid: string = randomUUID()): Promise<void> {
      const frame = { t: 'send', sid, ch, args };
      return new Promise((settle) => {
        orders.set(sid, { frame, settle });
        line?.say(frame);
      });
    },
  };
}
