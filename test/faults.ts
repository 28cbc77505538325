import * as realFs from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import type { FileSystem } from '../src/base/main/services.ts';

export interface FileOperation {
  /** Its name in `fs`, without "Sync". A file handle's `sync` is "fsync". */
  name: string;
  /** Its first path. For a descriptor or a handle, the one that it was opened with. */
  path: string;
  /** The second path of a rename, a copy or a link. */
  to?: string;
  /** Does half of a write, as a full disk or a kill in its middle would. */
  tear?(): void;
  /** Set by `see`: the operation waits for it, as on a drive that is slow or gone. One that blocks fails instead. */
  until?: Promise<unknown>;
}

const TWO_PATHS = new Set(['rename', 'copyFile', 'cp', 'link', 'symlink']);
const WRITES = new Set(['writeFile', 'appendFile', 'write', 'writev']);

export function systemError(code: string): Error {
  return Object.assign(new Error(`${code}: the test refused this operation`), { code });
}

function bytesOf(data: unknown): Buffer {
  if (Array.isArray(data)) return Buffer.concat(data.map(bytesOf));
  return typeof data === 'string' || data instanceof Uint8Array ? Buffer.from(data) : Buffer.alloc(0);
}

function tearOf(name: string, target: string | number, [data, options]: unknown[]): FileOperation['tear'] {
  const half = (bytes: Buffer) => bytes.subarray(0, bytes.length >> 1);
  if (name === 'copyFile') return () => realFs.writeFileSync(String(data), half(realFs.readFileSync(target)));
  if (!WRITES.has(name)) return undefined;
  if (typeof target === 'number') return () => void realFs.writeSync(target, half(bytesOf(data)));
  const write = name === 'appendFile' ? realFs.appendFileSync : realFs.writeFileSync;
  return () => write(target, half(bytesOf(data)), options as realFs.WriteFileOptions);
}

/**
 * The real file system, which shows every operation to `see` first. What `see` throws is that operation's failure.
 * Tests run as root, where permissions refuse nothing.
 */
export function watchedFs(see: (operation: FileOperation) => void): FileSystem {
  const opened = new Map<number, string>();

  function show(name: string, subject: unknown, rest: unknown[]): FileOperation {
    const target = typeof subject === 'number' ? subject : String(subject);
    const path = typeof target === 'number' ? (opened.get(target) ?? '') : target;
    const to = TWO_PATHS.has(name) ? String(rest[0]) : undefined;
    const operation: FileOperation = { name, path, to, tear: tearOf(name, target, rest) };
    see(operation);
    return operation;
  }

  type Call = (...args: unknown[]) => unknown;

  function wrapEach<T extends object>(object: T, wrap: (name: string, call: Call) => Call | undefined): T {
    return new Proxy({} as T, {
      get(_, key) {
        const member: unknown = Reflect.get(object, key);
        if (typeof member !== 'function' || typeof key !== 'string') return member;
        const wrapped = wrap(key, member.bind(object));
        if (!wrapped) return member;
        const { native } = member as { native?: Call };
        return Object.assign(wrapped, { native: native && wrap(key, native) });
      },
    });
  }

  function watchHandle(handle: FileHandle): FileHandle {
    return wrapEach(handle, (name, call) => async (...args) => {
      try {
        const { until } = show(name === 'sync' ? 'fsync' : name, handle.fd, args);
        if (until) await until;
      } catch (failure) {
        // A close that fails has given up its descriptor all the same.
        if (name === 'close') await handle.close();
        throw failure;
      }
      return call(...args);
    });
  }

  const promises = wrapEach(realFs.promises, (name, call) => async (subject, ...rest) => {
    const { until } = show(name, subject, rest);
    if (until) await until;
    const result = await call(subject, ...rest);
    if (name !== 'open') return result;
    opened.set((result as FileHandle).fd, String(subject));
    return watchHandle(result as FileHandle);
  });

  return wrapEach({ ...realFs, promises }, (key, call) => {
    if (!key.endsWith('Sync')) return undefined;
    const name = key.slice(0, -'Sync'.length);
    return (subject, ...rest) => {
      try {
        const { until } = show(name, subject, rest);
        if (until) throw systemError('ETIMEDOUT');
      } catch (failure) {
        if (name === 'exists') return false;
        throw failure;
      }
      const result = call(subject, ...rest);
      if (name === 'open') opened.set(result as number, String(subject));
      return result;
    };
  });
}
