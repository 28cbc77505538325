import * as realFs from 'node:fs';
import type { FileSystem } from '../src/base/main/services.ts';
import { systemError } from './faults.ts';

const CHANGES = new Set(['writev', 'rename', 'unlink', 'mkdir', 'link', 'copyFile']);

/**
 * The real file system, for a test with many thousands of operations: each is done at once. `changesLeft` many may still
 * change something. The last one is cut in its middle, and from then on the program counts as dead.
 */
export function promptDisk() {
  const state = { changesLeft: Number.POSITIVE_INFINITY, isFull: false };

  function act(name: string, run: (...args: unknown[]) => unknown, args: unknown[]): unknown {
    if (state.changesLeft <= 0) throw systemError('EIO');
    if (name === 'fsync') return undefined;
    if (!CHANGES.has(name)) return run(...args);
    if (state.isFull) throw systemError('ENOSPC');
    if (--state.changesLeft > 0) return run(...args);
    const [fd, pieces] = args;
    if (name === 'writev') realFs.writeSync(Number(fd), Buffer.concat(pieces as Buffer[]).subarray(0, 10));
    throw systemError('EIO');
  }

  const call =
    (name: string, ...first: unknown[]) =>
    async (...rest: unknown[]) =>
      act(name, Reflect.get(realFs, `${name}Sync`), [...first, ...rest]);

  function handleOf(fd: unknown) {
    return {
      fd,
      writev: async (pieces: Buffer[]) => ({ bytesWritten: await call('writev', fd)(pieces) }),
      sync: call('fsync', fd),
      stat: call('fstat', fd),
      close: call('close', fd),
    };
  }

  const promises = new Proxy(realFs.promises, {
    get: (_, name: string) =>
      name === 'open' ? async (...args: unknown[]) => handleOf(await call(name)(...args)) : call(name),
  });
  return Object.assign(state, { fs: { ...realFs, promises } as FileSystem });
}
