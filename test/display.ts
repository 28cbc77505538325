import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';

export interface Display {
  /** The value for `DISPLAY`. */
  name: string;
  stop(): Promise<void>;
}

/** An X server of its own, on a free display number. It has no window manager. */
export async function startDisplay(): Promise<Display> {
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1440x900x24', '-nolisten', 'tcp', '-noreset'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const ended = once(server, 'exit');
  const failed = ended.then(() => Promise.reject(new Error('Xvfb did not start.')));
  const [number] = await Promise.race([once(server.stdio[3] as Readable, 'data'), failed]);
  return {
    name: `:${String(number).trim()}`,
    async stop() {
      server.kill();
      await ended;
    },
  };
}
