// While a folder is held, no operation on a path inside it may reach another folder that has taken its place.
import * as fs from 'node:fs';
import { createRequire, syncBuiltinESMExports } from 'node:module';
import { resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isAtOrBelow } from '../../../base/paths.ts';

export interface HeldFolder {
  /** Absolute, as it was registered. */
  root: string;
  fd: number;
  dev: number;
  ino: number;
}

type AnyFunction = (...args: unknown[]) => unknown;
type Module = Record<string, AnyFunction>;
/** Which of the arguments are paths. */
type Paths = (args: unknown[]) => unknown[];

const MISMATCH = 'cwd_mismatch';

const first: Paths = ([path]) => [path];
const both: Paths = ([from, to]) => [from, to];
const second: Paths = ([, path]) => [path];
const ofChild: Paths = ([command, args, options]) => {
  const given = Array.isArray(args) ? args : [];
  const { cwd } = ((Array.isArray(args) ? options : args) ?? {}) as { cwd?: unknown };
  return [command, ...given, cwd];
};

const ON_A_PATH = [
  ...['access', 'appendFile', 'chmod', 'chown', 'lstat', 'mkdir', 'open', 'opendir', 'readFile', 'readdir', 'readlink'],
  ...['realpath', 'rm', 'rmdir', 'stat', 'truncate', 'unlink', 'utimes', 'writeFile'],
];

export const mismatch = () => Object.assign(new Error(MISMATCH), { code: 'CWD_MISMATCH' });

function pathOf(value: unknown): string | undefined {
  if (typeof value === 'string') return resolve(value);
  if (Buffer.isBuffer(value)) return resolve(value.toString());
  return value instanceof URL && value.protocol === 'file:' ? fileURLToPath(value) : undefined;
}

const watched = new Set<ReadonlySet<HeldFolder>>();

/** Guards these folders, from the first held one on, for the life of the process. */
export function guardFolders(folders: ReadonlySet<HeldFolder>): void {
  const isGuarding = watched.size > 0;
  watched.add(folders);
  if (isGuarding) return;
  const { lstatSync, realpathSync } = { ...fs };

  function isInPlace({ root, dev, ino }: HeldFolder): boolean {
    const status = lstatSync(root, { throwIfNoEntry: false });
    return !!status?.isDirectory() && status.dev === dev && status.ino === ino && realpathSync(root) === root;
  }

  function check(path: string): void {
    for (const folder of [...watched].flatMap((folders) => [...folders])) {
      if (isAtOrBelow(path, folder.root) && !isInPlace(folder)) throw mismatch();
    }
  }

  function guard(module: Module, name: string, paths: Paths): void {
    const original = module[name];
    if (!original) return;
    const guarded: AnyFunction = (...args) => {
      for (const path of paths(args).map(pathOf)) if (path !== undefined) check(path);
      return original(...args);
    };
    module[name] = Object.assign(guarded, original);
  }

  // Only the modules' own objects can be changed, and whoever has imported them sees it.
  const require = createRequire(process.execPath);
  const [files, children]: Module[] = [require('node:fs'), require('node:child_process')];
  if (!files || !children) return;
  for (const name of ON_A_PATH) for (const form of [name, `${name}Sync`]) guard(files, form, first);
  guard(files, 'existsSync', first);
  for (const name of ['copyFile', 'cp', 'link', 'rename']) {
    for (const form of [name, `${name}Sync`]) guard(files, form, both);
  }
  for (const form of ['symlink', 'symlinkSync']) guard(files, form, second);
  for (const name of ['spawn', 'execFile']) for (const form of [name, `${name}Sync`]) guard(children, form, ofChild);
  syncBuiltinESMExports();
}
