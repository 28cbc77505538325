// Chromium's own one-process-per-folder machinery: a lock, and a socket by which later launches hand over.
import { connect } from 'node:net';
import { basename, dirname, join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import type { FileSystem } from '../../base/main/services.ts';

const SOCKET = 'SingletonSocket';
const LOCK = 'SingletonLock';
const COOKIE = 'SingletonCookie';

/** Does what a second `chromium` with these switches would, without the time it takes to start one. */
export function handOver(fs: FileSystem, folder: string, switches: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    connect(fs.readlinkSync(join(folder, SOCKET)))
      .on('error', reject)
      .on('close', () => resolve())
      .end(['START', folder, 'chromium', ...switches].join('\0'))
      .resume();
  });
}

/**
 * Kills a browser that outlived its application: it is on its way out, and would take the next one's socket with it.
 */
export function endStrayBrowser(fs: FileSystem, folder: string): void {
  attempt(() => {
    const pid = Number(/-(\d+)$/.exec(fs.readlinkSync(join(folder, LOCK)))?.[1]);
    const command = fs.readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
    if (command.includes(`--user-data-dir=${folder} `)) process.kill(-pid, 'SIGKILL');
  });
}

/**
 * Clears away what a killed browser leaves. A lock from before the machine was renamed would stop the next one with a
 * question.
 */
export function clearSingleton(fs: FileSystem, folder: string): void {
  attempt(() => {
    const socket = fs.readlinkSync(join(folder, SOCKET));
    if (basename(socket) !== SOCKET) return;
    for (const name of [SOCKET, COOKIE]) attempt(() => fs.unlinkSync(join(dirname(socket), name)));
    fs.rmdirSync(dirname(socket));
  });
  for (const name of [SOCKET, LOCK, COOKIE, 'DevToolsActivePort']) attempt(() => fs.unlinkSync(join(folder, name)));
}
