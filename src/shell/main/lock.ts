import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { connect, createServer } from 'node:net';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { within } from '../../base/clock.ts';
import type { FileSystem, Services } from '../../base/main/services.ts';
import { waits } from './waits.ts';

const LONGEST_SOCKET_PATH = 100;

export interface LockHolder {
  /** Whether the application lives on. While it is quitting, a newcomer waits for its end and takes its place. */
  welcomes(): boolean;
  onSecondLaunch(): void;
}

async function byShortPath<T>(fs: FileSystem, socket: string, use: (path: string) => Promise<T>): Promise<T> {
  if (Buffer.byteLength(socket) <= LONGEST_SOCKET_PATH) return use(socket);
  const detour = fs.mkdtempSync('/tmp/zuv-');
  try {
    fs.symlinkSync(dirname(socket), join(detour, 'to'));
    return await use(join(detour, 'to', basename(socket)));
  } finally {
    fs.rmSync(detour, { recursive: true, force: true });
  }
}

function knock(path: string): Promise<'held' | 'dead' | 'left'> {
  return new Promise((resolve, reject) => {
    connect(path)
      .on('data', () => resolve('held'))
      .on('close', () => resolve('left'))
      .on('error', (failure: NodeJS.ErrnoException) => {
        if (/^(ECONNREFUSED|ENOENT|ENOTSOCK)$/.test(failure.code ?? '')) resolve('dead');
        else if (failure.code === 'EAGAIN') resolve('held');
        else if (failure.code !== 'ECONNRESET') reject(failure);
      })
      .unref();
  });
}

/**
 * The lock is a private folder of the profile with one listening socket in it. A rename puts it in place, which only
 * works while no other socket lies there; and since no two sockets share a name, clearing away a dead one can never
 * hit a live one. Answers how to give the lock up, or undefined when another process holds it.
 */
export async function takeLock(
  { fs, clock }: Pick<Services, 'fs' | 'clock'>,
  profile: string,
  holder: LockHolder,
): Promise<(() => void) | undefined> {
  const folder = join(profile, 'instance');
  const name = randomBytes(6).toString('hex');
  const draft = `${folder}-${name}`;
  const server = createServer((visitor) => {
    visitor.on('error', () => {});
    if (!holder.welcomes()) return;
    visitor.end('!');
    holder.onSecondLaunch();
  });

  function moveIn(): boolean {
    try {
      fs.renameSync(draft, folder);
      return true;
    } catch (failure) {
      if (!/^(ENOTEMPTY|EEXIST)$/.test((failure as NodeJS.ErrnoException).code ?? '')) throw failure;
      return false;
    }
  }

  async function isHeld(): Promise<boolean> {
    for (const other of fs.readdirSync(folder)) {
      const socket = join(folder, other);
      const state = await byShortPath(fs, socket, (path) => within(clock, waits.lockHolder, knock(path), 'held'));
      if (state === 'held') return true;
      if (state === 'dead') fs.rmSync(socket, { recursive: true, force: true });
    }
    return false;
  }

  let taken = false;
  fs.mkdirSync(draft, { recursive: true, mode: 0o700 });
  try {
    await byShortPath(fs, join(draft, name), (path) => once(server.listen(path), 'listening'));
    do taken = moveIn();
    while (!taken && !(await isHeld()));
  } finally {
    if (!taken) server.close();
    fs.rmSync(draft, { recursive: true, force: true });
  }
  if (!taken) return undefined;
  return () => {
    attempt(() => fs.unlinkSync(join(folder, name)));
    server.close();
  };
}
