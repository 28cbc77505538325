// The engine's end of the line to the web server. A call runs once however often it is sent, and its answer is held until
// the web server has stored it.
import { randomUUID } from 'node:crypto';
import { createServer, type Socket } from 'node:net';
import { attempt, messageOf } from '../../../base/answer.ts';
import { type Fields, recordOf, textOf } from '../../../base/json.ts';
import { readHeadStrict } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { DECISION, WITHDRAWN } from '../../records.ts';
import { createCalls, turnOf } from './calls.ts';
import { createConnections } from './connections.ts';
import { type Kinds, serveFrame } from './frames.ts';
import { type HeldSecrets, openHeld } from './held.ts';
import { createOwnCalls, type OwnWork } from './own-calls.ts';
import type { RelayPage } from './page.ts';
import { createAsks, createSends } from './sends.ts';
import { watchEngine } from './watch.ts';

export { type RelayPage, registerPage } from './page.ts';

const RECONCILED_MAX = 5000;
/** In bytes. Node cuts a longer path off and listens on what is left of it. */
const SOCKET_PATH_MAX = 107;

export interface EngineLink {
  /** Where the web server connects. */
  socketPath: string;
  /** The file that holds the SHA-256 of its token, as 64 hexadecimal characters. */
  tokenFile: string;
}

export interface Engine {
  epoch: string;
  /** Tells that the application ends itself, so its turns were not stopped by their user. */
  noteLeaving(): void;
  /** Settles once no answer for the web server is on its way to the disk. */
  settled(): Promise<void>;
}

export interface EnginePorts extends OwnWork {
  secrets: HeldSecrets;
}

function readTokenHash(fs: FileSystem, file: string): Buffer {
  try {
    const hash = Buffer.from(readHeadStrict(fs, file, 4096).trim(), 'hex');
    if (hash.length !== 32) throw new Error('engine token hash must be a sha256 hex');
    return hash;
  } catch (failure) {
    throw new Error(`The engine cannot use the token file ${file}: ${messageOf(failure)}`, { cause: failure });
  }
}

async function listen(fs: FileSystem, path: string, accept: (socket: Socket) => void): Promise<void> {
  const cannot = (why: string) => `The engine cannot listen on ${path}: ${why}`;
  if (Buffer.byteLength(path) > SOCKET_PATH_MAX) throw new Error(cannot('the path is too long for a socket'));
  const status = statusOf(fs, path);
  if (status && !status.isSocket()) throw new Error(cannot('something else is there'));
  if (status) fs.unlinkSync(path);
  const server = createServer(accept);
  await new Promise<void>((resolve, reject) => {
    const refuse = (failure: Error) => reject(new Error(cannot(messageOf(failure)), { cause: failure }));
    server.once('error', refuse).listen(path, () => {
      server.off('error', refuse);
      resolve();
    });
  });
}

/** Serves the web server. Rejects, with a sentence for whoever starts the engine, when none could ever connect. */
export async function startEngineRelay(
  context: MainContext,
  page: RelayPage,
  { socketPath, tokenFile }: EngineLink,
  ports: EnginePorts,
): Promise<Engine> {
  const { services, registry, mainWin, logError } = context;
  const { fs, clock } = services;
  const tokenHash = readTokenHash(fs, tokenFile);
  const epoch = randomUUID();
  const arranque = Math.round(clock.now() - clock.monotonic());
  const held = await openHeld(context, ports.secrets);
  /** The calls whose held answers are on their way to the web server. */
  const due = new Set<string>();
  const sends = createSends();
  const asks = createAsks(clock);
  let hasToldStranger = false;

  function messageFor(channel: string, args: unknown[]) {
    const window = mainWin();
    if (!window) throw new Error('The engine has no page');
    return { channel, args, sender: { window, mainFrame: true, url: window.url } };
  }

  const calls = createCalls({
    fs,
    invoke: (ch, args) => registry.receiver.invoke(messageFor(ch, args)),
    mark: (id, value) => health.mark(id, value),
    store: held.store,
    answered(id, text) {
      if (!calls.mayAsk()) asks.clear();
      held.hold(id, text);
    },
    // Says what a page says that has stored the end of a turn. During a quit there is no page any more.
    turnStored: (reqId) => void attempt(() => registry.receiver.send(messageFor('chat:stored', [reqId]))),
  });
  const health = watchEngine(context, calls.turns);
  const connections = createConnections({ clock, tokenHash, greet, refused: tellStranger, serve, logError });
  const { write, writeEvent } = connections;
  const writeFrame = (frame: object) => write(JSON.stringify(frame));

  function* takeDue(): Iterable<string> {
    for (const id of due) {
      due.delete(id);
      const text = held.get(id);
      if (text) yield text;
    }
  }

  /** Sends held answers, as fast as they are read. While nobody reads, they cost no more than they do already. */
  function tell(ids: string[]): void {
    for (const id of ids) due.add(id);
    void connections.pour(takeDue());
  }

  function tellAll(): void {
    tell(held.ids());
    for (const text of asks.open(calls.mayAsk())) write(text);
  }

  function greet(): void {
    writeFrame({ t: 'hello', epoch, arranque, salidaLimpia: health.takeCleanQuit(), caps: ['ping'], held: held.ids() });
    tellAll();
  }

  /** Logs that a web server was refused. Once, for it may try again every second. */
  function tellStranger(): void {
    const why = `its token is not the one of ${tokenFile}, which the engine reads when it starts.`;
    if (!hasToldStranger) console.error(`A web server was refused: ${why}`);
    hasToldStranger = true;
  }

  function refuse(id: string, error: string): void {
    held.hold(id, JSON.stringify({ t: 'result', id, ok: false, error }));
    tell([id]);
  }

  /** Whether the call is over already; its answer then goes out again. */
  function repeat(id: string): boolean {
    const isOver = held.get(id) !== undefined;
    if (isOver) tell([id]);
    return isOver;
  }

  function stateOf(id: string): string {
    if (calls.has(id)) return 'running';
    if (held.get(id)) return 'done';
    return held.isLost(id) ? 'lost' : 'unknown';
  }

  const own = createOwnCalls(ports, (id, text, { isHeld }) => {
    if (!isHeld) return write(text);
    held.hold(id, text);
    tell([id]);
  });

  function call(frame: Kinds['call']): void {
    const { id } = frame;
    if (calls.has(id) || repeat(id)) return;
    const reqId = turnOf(frame);
    if (reqId && calls.isTurnRunning(reqId)) {
      refuse(id, 'ese turno ya está en marcha');
      return;
    }
    calls.add(frame);
    if (frame.ch === 'chat:send') health.noteTurn(id);
    page.send({ t: 'invoke', id });
  }

  function send({ ch, args, sid }: Kinds['send']): void {
    const known = typeof sid === 'string' ? sid : undefined;
    const state = known === undefined ? 'new' : sends.arrive(known);
    const question = DECISION.exec(ch)?.[1];
    if (state === 'under way') return;
    // A question from before a restart has nobody left who waits.
    if (state === 'done' || (question !== undefined && !asks.close(question))) {
      if (known !== undefined) confirm(known);
    } else {
      page.send({ t: 'send', ch, args, sid: known });
    }
  }

  function confirm(sid: string): void {
    sends.done(sid);
    writeFrame({ t: 'sack', sid });
  }

  function serve(frame: Fields): void {
    serveFrame(frame, {
      ack: ({ id }) => held.release(id),
      ping({ id }) {
        health.ping();
        page.send({ t: 'ping', id });
      },
      reconcile({ ids }) {
        const asked = ids.slice(0, RECONCILED_MAX).map(textOf);
        const states = asked.map((id) => [id, stateOf(id)]);
        writeFrame({ t: 'reconcile', states: Object.fromEntries(states) });
      },
      own(frame) {
        if (!repeat(frame.id)) own.run(frame);
      },
      call,
      send,
      refused: ({ id, ch }) =>
        refuse(id, `canal no permitido en el motor: ${typeof ch === 'string' ? ch : JSON.stringify(ch)}`),
    });
  }

  function hearEvent(ch: string, args: unknown[]): void {
    const text = JSON.stringify({ t: 'event', ch, args });
    const { id } = recordOf(args[0]);
    if (ch === WITHDRAWN) {
      asks.close(textOf(id));
    } else if (ch === 'run:ask' && typeof id === 'string') {
      asks.add(id, text);
      write(text);
    } else {
      writeEvent(text);
    }
  }

  page.serve({
    run: calls.run,
    hear(frame) {
      if (frame.t === 'result') {
        repeat(frame.id);
      } else if (frame.t === 'event') {
        hearEvent(frame.ch, frame.args);
      } else if (frame.t === 'sack') {
        confirm(frame.sid);
      } else {
        health.pong();
        writeFrame(frame);
      }
    },
    begunAnew() {
      sends.forgetUnderWay();
      // The end of a page answers its questions with no.
      asks.clear();
      for (const id of calls.ids()) page.send({ t: 'invoke', id });
      tellAll();
    },
  });
  await listen(fs, socketPath, connections.accept);
  return { epoch, noteLeaving: health.noteLeaving, settled: held.settled };
}
