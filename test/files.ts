import * as fs from 'node:fs';
import { dirname, join } from 'node:path';

/** Texts by their paths below a folder. */
export type Files = Record<string, string>;

const LINK = '-> ';

/** A text that begins with "-> " makes a link. */
export function put(folder: string, files: Files): void {
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(dirname(join(folder, name)), { recursive: true });
    if (text.startsWith(LINK)) fs.symlinkSync(text.slice(LINK.length), join(folder, name));
    else fs.writeFileSync(join(folder, name), text);
  }
}

/** The regular files at any depth. No link is followed. */
export function filesIn(folder: string, prefix = ''): Files {
  const found = fs.readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const [path, name] = [join(folder, entry.name), prefix + entry.name];
    if (entry.isDirectory()) return Object.entries(filesIn(path, `${name}/`));
    return entry.isFile() ? [[name, fs.readFileSync(path, 'utf8')] as const] : [];
  });
  return Object.fromEntries(found);
}

/** Files and links at any depth, as `put` takes them. Empty when the folder is absent. */
export function treeOf(folder: string, below = ''): Files {
  const path = join(folder, below);
  const status = fs.lstatSync(path, { throwIfNoEntry: false });
  if (status?.isSymbolicLink()) return { [below]: LINK + fs.readlinkSync(path) };
  if (status?.isFile()) return { [below]: fs.readFileSync(path, 'utf8') };
  const names = status?.isDirectory() ? fs.readdirSync(path) : [];
  return Object.assign({}, ...names.map((name) => treeOf(folder, join(below, name))));
}
