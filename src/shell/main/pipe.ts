import type { Readable, Writable } from 'node:stream';
import { createSieve } from './sieve.ts';

/** Chromium drops the pipe on a message of 100 MiB and is slow long before. */
const LONGEST_COMMAND = 64 * 2 ** 20;
const REQUEST = '{"method":"Fetch.requestPaused"';
/** Far more than an address or a header can have. */
const LONGEST_IN_REQUEST = 2 ** 20;

/** The browser itself, a page or a worker, as the debugging protocol shows it. */
export interface Session {
  send<Result = unknown>(method: string, params?: object): Promise<Result>;
  /** Sends a command whose failure only means that its target is gone. */
  tell(method: string, params?: object): void;
  on<Params>(event: string, listener: (params: Params) => void): void;
  /** The session of a target that this one attached. */
  child(sessionId: string): Session;
}

interface Incoming {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: { sessionId?: string };
  result?: unknown;
  error?: { message: string };
}

interface Command {
  sessionId: string | undefined;
  resolve(result: unknown): void;
  reject(failure: Error): void;
}

export interface Pipe {
  browser: Session;
  close(): void;
}

export function createPipe(toBrowser: Writable, fromBrowser: Readable): Pipe {
  const commands = new Map<number, Command>();
  const listeners = new Map<string | undefined, Map<string, ((params: unknown) => void)[]>>();
  let lastId = 0;
  let unfinished: Buffer[] = [];
  let shorten: ((piece: Buffer) => Buffer) | undefined;
  /** The first bytes of a message, too few to tell whether it is a request. */
  let beginning = Buffer.alloc(0);

  function end(sessionId: string | undefined): void {
    listeners.delete(sessionId);
    for (const [id, command] of commands) {
      if (command.sessionId !== sessionId) continue;
      commands.delete(id);
      command.reject(new Error('The page is gone'));
    }
  }

  function take({ id, sessionId, method = '', params, result, error }: Incoming): void {
    if (id === undefined) {
      if (method === 'Target.detachedFromTarget' && params?.sessionId) end(params.sessionId);
      for (const listener of listeners.get(sessionId)?.get(method) ?? []) listener(params);
      return;
    }
    const command = commands.get(id);
    commands.delete(id);
    if (error) command?.reject(new Error(error.message));
    else command?.resolve(result);
  }

  function open(sessionId: string | undefined): Session {
    if (!listeners.has(sessionId)) listeners.set(sessionId, new Map());
    const session: Session = {
      child: open,
      send: <Result>(method: string, params: object = {}) =>
        new Promise<Result>((resolve, reject) => {
          if (!listeners.has(sessionId)) throw new Error('The page is gone');
          const id = ++lastId;
          const message = Buffer.from(`${JSON.stringify({ id, sessionId, method, params })}\0`);
          if (message.length > LONGEST_COMMAND) throw new Error(`${method} is too long for the browser`);
          commands.set(id, { sessionId, resolve, reject });
          toBrowser.write(message);
        }),
      tell: (method, params) => void session.send(method, params).catch(() => {}),
      on(event, listener) {
        const own = listeners.get(sessionId);
        own?.set(event, [...(own.get(event) ?? []), listener as (params: unknown) => void]);
      },
    };
    return session;
  }

  fromBrowser.on('data', (arrived: Buffer) => {
    const chunk = Buffer.concat([beginning, arrived]);
    beginning = Buffer.alloc(0);
    let start = 0;
    for (let stop = chunk.indexOf(0); stop >= 0; stop = chunk.indexOf(0, start)) {
      const tail = chunk.subarray(start, stop);
      const message = unfinished.length > 0 ? Buffer.concat([...unfinished, shorten?.(tail) ?? tail]) : tail;
      unfinished = [];
      start = stop + 1;
      take(JSON.parse(message.toString()));
    }
    if (start === chunk.length) return;
    const piece = chunk.subarray(start);
    if (unfinished.length === 0 && piece.length < REQUEST.length) {
      beginning = piece;
      return;
    }
    // A request holds all that a page sends to its server, and a whole file would be too long for a string.
    if (unfinished.length === 0) shorten = piece.indexOf(REQUEST) === 0 ? createSieve(LONGEST_IN_REQUEST) : undefined;
    unfinished.push(shorten?.(piece) ?? piece);
  });
  // A broken pipe is told by the end of the process.
  for (const stream of [toBrowser, fromBrowser]) stream.on('error', () => {});

  return {
    browser: open(undefined),
    close() {
      for (const sessionId of [...listeners.keys()]) end(sessionId);
      toBrowser.destroy();
      fromBrowser.destroy();
    },
  };
}
