import { fileURLToPath } from 'node:url';
import { attempt, attemptAsync } from '../../base/answer.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { unescapeMarkup } from '../markdown/index.ts';
import { exists } from './files.ts';

type Flavour = [name: string, pathsIn: (text: string) => (string | undefined)[]];

function pathOfEntry(entry: string): string | undefined {
  const loosely = () => decodeURIComponent(entry.replace(/^file:\/\/(?:localhost)?/i, '').replace(/\/$/, ''));
  return attempt(() => fileURLToPath(entry)) ?? attempt(loosely);
}

const inAddressList = (text: string) => text.split(/[\r\n]+/).map((line) => pathOfEntry(line.trim()));

const inPropertyList = (text: string) =>
  Array.from(text.matchAll(/<string>([^<]*)<\/string>/g), ([, escaped = '']) => unescapeMarkup(escaped).trim());

const MAC_FLAVOURS: Flavour[] = [
  ['public.file-url', inAddressList],
  ['NSFilenamesPboardType', inPropertyList],
];
const COMMON_FLAVOUR: Flavour = ['text/uri-list', inAddressList];

/** The copied paths, from the first flavour that names any. Each one read is a trip to the window, at every paste. */
async function namedPaths({ shell, services }: MainContext): Promise<string[]> {
  for (const [name, pathsIn] of [...(services.platform === 'darwin' ? MAC_FLAVOURS : []), COMMON_FLAVOUR]) {
    const text = (await attemptAsync(() => shell.clipboard.readFlavour(name))) ?? '';
    const paths = pathsIn(text).filter((path): path is string => path?.startsWith('/') === true);
    if (paths.length > 0) return paths;
  }
  return [];
}

/** The files on the clipboard that exist, each once. */
export async function copiedFiles(context: MainContext): Promise<string[]> {
  const paths = [...new Set(await namedPaths(context))];
  const found = await Promise.all(paths.map((path) => exists(context.services.fs, path)));
  return paths.filter((_path, index) => found[index]);
}
