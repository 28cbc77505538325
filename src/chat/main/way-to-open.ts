// What a click on a file may do. A reply can give any name to any file, and desktops run some kinds when they open them.
import { extname } from 'node:path';

/** "folder": selected in the file manager. "text": in the text editor, whatever else the desktop has for that ending. */
export type WayToOpen = 'open' | 'text' | 'folder';

export interface Sight {
  kind: 'file' | 'folder' | 'other';
  /** The name that was asked for, and that of the file to which it leads: desktops go by either. */
  names: string[];
  /** The first bytes of a file. */
  head: Buffer;
  /** Drives without modes show every file as executable, so this alone makes no program. */
  executable: boolean;
  mac: boolean;
}

const endings = (list: string) => new Set(list.split(/\s+/));

/** Programs, launchers, installers, and settings that run a command. Where Wine is installed, those of Windows run too. */
const RUNS = endings(`desktop kdelnk appimage run jar jnlp deb rpm snap flatpak flatpakref flatpakrepo apk
  exe com scr pif msi msp msix appx bat cmd vbs vbe jse wsf hta lnk url reg cpl msc chm appref-ms
  app command tool terminal workflow action pkg mpkg dmg prefpane saver scpt scptd mobileconfig inetloc fileloc webloc`);

/** Source code that some desktops hand to its interpreter. */
const SCRIPTS = endings('sh bash zsh fish csh ksh py pyw rb pl php lua tcl js mjs cjs ps1 applescript');

const NATIVE = ['7f454c46', 'feedface', 'feedfacf', 'cefaedfe', 'cffaedfe', 'cafebabe'];

const endingOf = (name: string) => extname(name).slice(1).toLowerCase();

function holdsProgram(head: Buffer): boolean {
  const text = head.toString('latin1');
  const isWindows = text.startsWith('MZ') && text.includes('\0');
  const isJava = text.startsWith('PK\x03\x04') && text.startsWith('META-INF/', 30);
  return isWindows || isJava || NATIVE.includes(head.toString('hex', 0, 4));
}

function holdsLauncher(head: Buffer): boolean {
  const lines = head.toString('utf8').split('\n', 100);
  const first = lines.map((line) => line.trim()).find((line) => line && !line.startsWith('#'));
  return /^\[(?:KDE )?Desktop Entry\]/.test(first ?? '');
}

export function wayToOpen({ kind, names, head, executable, mac }: Sight): WayToOpen {
  const runs = names.some((name) => RUNS.has(endingOf(name)));
  // On a Mac, an application is a folder.
  if (kind === 'folder') return mac && runs ? 'folder' : 'open';
  if (kind === 'other' || runs || holdsProgram(head) || holdsLauncher(head)) return 'folder';
  if (names.some((name) => SCRIPTS.has(endingOf(name))) || head.toString('latin1', 0, 2) === '#!') {
    // Elsewhere only an executable one is ever run, and the user's own editor for that language is the better place.
    return executable || mac ? 'text' : 'open';
  }
  return executable && head.includes(0) && names.every((name) => !endingOf(name)) ? 'folder' : 'open';
}
