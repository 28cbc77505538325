// Which folders of a Mac may hold the data root. Paths are compared in their real, lower-case form.
import { dirname, join } from 'node:path';
import { attempt, codeOf } from '../../../base/answer.ts';
import { readFileBounded } from '../../../base/main/read.ts';
import { comparablePath, realPathOf } from '../../../base/main/real-path.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { statusOf } from '../../../base/main/status.ts';
import { isAtOrBelow } from '../../../base/paths.ts';
import { KiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { zuvPaths } from '../root.ts';
import { dentroId, esRaiz, isRealFolder, withAncestors } from './entries.ts';

/**
 * Lower case, since especial looks for a comparablePath among these names joined to the home
 * folder.
 */
const ESPECIALES = [
  'desktop',
  'documents',
  'downloads',
  'movies',
  'music',
  'pictures',
  'public',
  'library',
  'applications',
  'sync',
];

/**
 * A place here also refuses whatever lies below it, so /tmp/x falls with /tmp. /users and /volumes
 * are absent on purpose of that reach: rechazoElegida refuses just those two themselves, as usable
 * folders lie under them.
 */
const SISTEMA = [
  '/tmp',
  '/private/tmp',
  '/var',
  '/private/var',
  '/system',
  '/library',
  '/usr',
  '/bin',
  '/sbin',
  '/dev',
  '/opt',
  '/cores',
  '/etc',
  '/private/etc',
  '/applications',
];

/** Where systems mount the drives that come and go. */
const DRIVES = ['/media', '/run/media', '/mnt', '/Volumes'];

/**
 * Keeps its true case because sincronizada looks it up on disk; especial lowers it before
 * comparing.
 */
const ICLOUD_DRIVE = 'Library/Mobile Documents/com~apple~CloudDocs';
const ICLOUD_MIRRORS = ['Desktop', 'Documents'];
/**
 * Relative to the home folder, and lower case like the real path they are compared with.
 */
const CLOUD_FOLDERS = ['library/mobile documents', 'library/cloudstorage'];
/**
 * Open at the end, so a folder whose name merely begins this way counts too: "/users/x/onedrive -
 * work/app" matches.
 */
const CLOUD_CLIENT = /\/(dropbox|onedrive|google drive)/;

const NAMED_FOLDERS_CAP = 64 * KiB;

const NOT_A_FOLDER = 'Elige una carpeta normal (no un alias ni un archivo).';

/**
 * The rest of a sentence whose subject the caller supplies, as rechazoElegida does with "Esa
 * carpeta".
 */
export const DAMAGED_DATA =
  'tiene un «.zuv» que no se puede usar (un enlace o le faltan sus marcas): revísalo o elige otra carpeta.';

const privateFolders = ({ profile, services }: MainContext) => [profile, join(services.folders.appData, 'ZUV')];

/**
 * Both sides are made comparable first, or a link or a different case would hide that one lies in
 * the other.
 */
function dentro(fs: FileSystem, child: string, parent: string): boolean {
  return isAtOrBelow(comparablePath(fs, child), comparablePath(fs, parent));
}

export const isSamePlace = (fs: FileSystem, a: string, b: string) => comparablePath(fs, a) === comparablePath(fs, b);

/**
 * The top of a drive and nothing deeper: /Volumes/Disk has the parent /volumes, /Volumes/Disk/a
 * has /volumes/disk.
 */
export const isVolume = (fs: FileSystem, folder: string) => dirname(comparablePath(fs, folder)) === '/volumes';

/**
 * A mounted drive has another device number than the folder it is mounted in. A path that cannot
 * be read answers false.
 */
export const isMountPoint = (fs: FileSystem, folder: string) =>
  attempt(() => fs.statSync(folder).dev !== fs.statSync(dirname(folder)).dev) === true;

/** Whether a missing folder lay on a drive that is not plugged in. */
export function isOnMissingDrive(fs: FileSystem, folder: string): boolean {
  // For /Volumes/Disk/a with the drive unplugged, no path on the way up is a mount point, so the
  // answer is true. With the drive present, /Volumes/Disk is one, and the folder itself is what is
  // missing. A path outside DRIVES answers false.
  const onDrives = withAncestors(folder).filter((path) => DRIVES.some((drives) => isAtOrBelow(path, drives)));
  return onDrives.length > 0 && !onDrives.some((path) => isMountPoint(fs, path));
}

/** What the Linux desktop calls documents, pictures and so on, in the user's language. */
function namedFolders({ fs, folders }: Services): string[] {
  const read = readFileBounded(fs, join(folders.appData, 'user-dirs.dirs'), NAMED_FOLDERS_CAP);
  // XDG_MUSIC_DIR="$HOME/Musik" gives the path /Musik, joined to the home folder; a value without
  // $HOME is joined to the root. An unreadable file adds no names.
  const lines = read.ok ? [...read.text.matchAll(/^XDG_\w+_DIR="(\$HOME)?(.*)"$/gm)] : [];
  return lines.map(([, inHome, path = '']) => comparablePath(fs, join(inHome ? folders.home : '/', path)));
}

/** Whether a folder has other uses: the root then goes into a new folder inside it. */
export function especial(services: Services, folder: string): boolean {
  const { fs, folders } = services;
  const home = comparablePath(fs, folders.home);
  const inHome = [...ESPECIALES, ...ICLOUD_MIRRORS.map((name) => join(ICLOUD_DRIVE, name).toLowerCase())];
  const places = ['/', home, ...inHome.map((name) => join(home, name)), ...namedFolders(services)];
  // An exact match: a folder inside Documents has no other use by this test, while Documents
  // itself has.
  return places.includes(comparablePath(fs, folder)) || isVolume(fs, folder);
}

/** Why the picked folder will not do; undefined when it will. */
export function rechazoElegida(context: MainContext, folder: string): string | undefined {
  const { fs } = context.services;
  if (!statusOf(fs, folder)) return 'Esa carpeta no existe.';
  if (!isRealFolder(fs, folder)) return NOT_A_FOLDER;
  if (isSamePlace(fs, folder, '/')) return 'Elige una carpeta dentro de tu usuario, no la raíz del disco.';
  const real = comparablePath(fs, folder);
  if (SISTEMA.some((place) => isAtOrBelow(real, place)) || real === '/users' || real === '/volumes') {
    return 'Esa es una carpeta del sistema (o temporal, que macOS vacía): elige una dentro de tu usuario o de un disco.';
  }
  if (privateFolders(context).some((own) => dentro(fs, folder, own))) {
    return 'Esa carpeta es interna de la app: elige otra.';
  }
  // Something has the name of the data folder, yet the folder does not pass as a root.
  if (statusOf(fs, zuvPaths(folder).data) && !esRaiz(fs, folder)) return `Esa carpeta ${DAMAGED_DATA}`;
  return undefined;
}

/**
 * Tries a real write, as permission bits alone do not tell of a read-only drive. The random ending
 * that mkdtemp adds avoids existing names, and the first folder that fails ends the trial.
 */
function writeRefusal(fs: FileSystem, folders: string[]): string | undefined {
  try {
    for (const folder of folders) fs.rmdirSync(fs.mkdtempSync(join(folder, '.qor-prueba-')));
    return undefined;
  } catch (failure) {
    return `No se puede escribir en esa carpeta (${codeOf(failure) ?? 'error'}): elige otra.`;
  }
}

/** Why the folder, which need not exist yet, cannot be the root; undefined when it can. */
export function rechazoFinal(context: MainContext, fin: string): string | undefined {
  const { fs } = context.services;
  // The path is absolute in practice, so trimming catches a blank at its end; a line break is
  // refused anywhere in it.
  if (fin !== fin.trim() || /[\r\n]/.test(fin)) {
    return 'Ese nombre de carpeta no se puede usar (espacios al principio o al final).';
  }
  const liesIn = (child: string, parent: string) => dentro(fs, child, parent) || dentroId(fs, child, parent);
  // Looks both ways: a root inside a private folder is refused, and so is one that would contain
  // it.
  if (privateFolders(context).some((own) => liesIn(fin, own) || liesIn(own, fin))) {
    return 'Esa carpeta contiene datos internos de la app: elige otra.';
  }
  // A folder still to be made depends on its parent being writable; a missing parent fails the
  // trial as well.
  if (!statusOf(fs, fin)) return writeRefusal(fs, [dirname(fin)]);
  if (!isRealFolder(fs, fin)) return NOT_A_FOLDER;
  const { data } = zuvPaths(fin);
  // An existing data folder can have other permissions than the folder around it, so both are
  // tried.
  return writeRefusal(fs, isRealFolder(fs, data) ? [fin, data] : [fin]);
}

/** Whether iCloud, Dropbox, OneDrive, Google Drive or Syncthing would copy the folder elsewhere. */
export function sincronizada({ fs, folders: { home } }: Services, fin: string): boolean {
  // The home's Desktop and Documents count as mirrored when iCloud Drive holds a folder of that
  // name.
  const mirrored = ICLOUD_MIRRORS.filter((name) => fs.existsSync(join(home, ICLOUD_DRIVE, name)));
  const real = comparablePath(fs, fin);
  return (
    CLOUD_FOLDERS.some((name) => isAtOrBelow(real, join(comparablePath(fs, home), name))) ||
    CLOUD_CLIENT.test(real) ||
    mirrored.some((name) => dentro(fs, fin, join(home, name))) ||
    withAncestors(realPathOf(fs, fin)).some((folder) => fs.existsSync(join(folder, '.stfolder')))
  );
}
