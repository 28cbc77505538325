// Runs the web server of this computer, and starts it anew whenever it ends.
import type { ChildProcess } from 'node:child_process';
import { attemptAsync, messageOf } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import { MINUTE } from '../../../base/durations.ts';
import type { Services } from '../../../base/main/services.ts';
import { createTail } from '../../../base/tail.ts';
import { waits } from '../../waits.ts';

const EXITS_COUNT_FOR = 10 * MINUTE;
const EXITS_MAX = 5;
const SECOND = 1000;
/** How many characters of its output are kept: among them stands the line by which it says that it is ready. */
const HEARD_MAX = 64 * 1024;

export interface LocalServerPorts {
  port: number;
  /** Starts a new process of it. */
  run(): ChildProcess;
  log(text: string): void;
  /** Tells that it serves again after an exit. */
  isBack(): void;
}

interface Running {
  child: ChildProcess;
  isReady: boolean;
  /** Resolves once it serves. Rejects when it ends before. */
  ready: Promise<void>;
}

export type LocalServer = ReturnType<typeof createLocalServer>;

export function createLocalServer({ clock }: Pick<Services, 'clock'>, { port, run, log, isBack }: LocalServerPorts) {
  const readyLine = `telvano-web listening on 127.0.0.1:${port}`;
  let current: Running | undefined;
  let isOver = false;
  let exits: number[] = [];

  function startServer(): Running {
    const child = run();
    const server: Running = { child, isReady: false, ready: Promise.resolve() };
    current = server;
    server.ready = new Promise((resolve, reject) => {
      const heard = createTail(HEARD_MAX);
      function hear(text: string): void {
        log(text);
        if (server.isReady) return;
        // The line is looked for before anything is cut off.
        server.isReady = `${heard.text}${text}`.includes(readyLine);
        if (server.isReady) resolve();
        else heard.add(text);
      }
      function end(code: number | null, signal: string | null): void {
        if (current !== server) return;
        current = undefined;
        log(`[server] exit ${code} ${signal ?? ''}\n`);
        reject(new Error(`the local server stopped before it was ready (port ${port} in use?)`));
        if (!isOver) restart();
      }
      child.stdout?.setEncoding('utf8').on('data', hear);
      child.stderr?.setEncoding('utf8').on('data', log);
      child.stdin?.on('error', () => {});
      child.on('exit', end).on('error', (failure) => {
        log(`[server] ${failure.message}\n`);
        // Without an id it has never run, and no exit follows.
        if (child.pid === undefined) end(null, null);
      });
    });
    return server;
  }

  async function waitReady({ ready }: Running, ms: number): Promise<void> {
    const isReady = await within(
      clock,
      ms,
      ready.then(() => true),
      false,
    );
    if (!isReady) throw new Error('local server did not start');
  }

  async function startAgain(): Promise<void> {
    if (isOver || current) return;
    let server: Running;
    try {
      server = startServer();
    } catch (failure) {
      // The system has no room for another process just now.
      log(`[server] ${messageOf(failure)}\n`);
      restart();
      return;
    }
    const isReady = await attemptAsync(() => waitReady(server, waits.localServerAgain).then(() => true));
    if (isReady) isBack();
    // The exit of this one leads to the next try.
    else if (!isOver) server.child.kill('SIGKILL');
  }

  function restart(): void {
    const now = clock.monotonic();
    exits = exits.filter((at) => now - at < EXITS_COUNT_FOR);
    const isTooOften = exits.length >= EXITS_MAX;
    exits.push(now);
    if (isTooOften) log('[server] too many restarts: next try in 60 s\n');
    clock.after(isTooOften ? MINUTE : exits.length * SECOND, () => void startAgain());
  }

  return {
    /** Starts the server; called once. Rejects when it does not serve in time. */
    start: () => waitReady(startServer(), waits.localServer),
    isLive: () => current?.isReady === true && current.child.exitCode === null && current.child.signalCode === null,
    /** Ends the server for good. It may finish its writes, which a second signal could cut short. */
    end(): void {
      if (!isOver) current?.child.kill();
      isOver = true;
    },
  };
}
