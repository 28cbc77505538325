// A Mac's disk inside a scratch world, for code whose rules are about absolute paths: a world lies in the temporary
// folder, and such rules refuse that.
import * as fs from 'node:fs';
import { join } from 'node:path';
import type { FileSystem } from '../src/base/main/services.ts';
import { testContext } from './context.ts';
import { type FileOperation, watchedFs } from './faults.ts';
import { createWorld } from './world.ts';

export const MAC_HOME = '/Users/ana';

const APP_DATA = `${MAC_HOME}/Library/Application Support`;

export const MAC_PROFILE = `${APP_DATA}/Telvano 2`;

type Call = (...args: unknown[]) => unknown;

/** The synchronous operations of `inner`, for which "/" is the folder `disk`. */
function mounted(inner: FileSystem, disk: string): FileSystem {
  const enter = (value: unknown) => (typeof value === 'string' && value.startsWith('/') ? disk + value : value);
  const leave = (value: unknown) =>
    typeof value === 'string' && value.startsWith(disk) ? value.slice(disk.length) || '/' : value;
  return new Proxy({} as FileSystem, {
    get(_, key) {
      const member = Reflect.get(inner, key);
      if (typeof member !== 'function') return key === 'constants' ? member : undefined;
      const paths = /^(rename|copyFile|symlink)Sync$/.test(String(key)) ? 2 : 1;
      const mount =
        (call: Call) =>
        (...args: unknown[]) =>
          leave(call(...args.map((value, index) => (index < paths ? enter(value) : value))));
      return Object.assign(mount(member), { native: member.native && mount(member.native) });
    },
  });
}

/** A local-platform context. `at` gives the real place of one of its paths, and `see` watches its file operations. */
export function macContext(see: (operation: FileOperation) => void = () => {}) {
  const world = createWorld();
  const disk = join(fs.realpathSync(world.folder), 'disk');
  const at = (path: string) => disk + path;
  fs.mkdirSync(at(MAC_PROFILE), { recursive: true });
  const watched = watchedFs((operation) => see({ ...operation, path: operation.path.replace(disk, '') }));
  const documents = `${MAC_HOME}/Documents`;
  const folders = { home: MAC_HOME, appData: APP_DATA, documents, temp: '/tmp', application: '/Applications/Telvano' };
  const context = testContext({
    world,
    modes: { ZUV_LOCAL: true, ZUV_ENGINE_RELAY: true },
    services: { platform: 'darwin', fs: mounted(watched, disk), folders },
  });
  return { ...context, profile: MAC_PROFILE, at };
}
