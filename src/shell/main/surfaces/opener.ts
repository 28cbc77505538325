import { dirname, resolve } from 'node:path';
import { pathToFileURL } from 'node:url';
import { attemptAsync } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import { outputOf } from '../../../base/main/output.ts';
import type { Opener } from '../../surfaces.ts';
import type { SurfaceHost } from '../host.ts';
import { remember } from './history.ts';
import { desktopProgram, launch } from './programs.ts';
import { waits } from './waits.ts';

export interface Opened {
  kind: 'path' | 'text' | 'external' | 'folder';
  target: string;
}

export interface OpenerControl {
  opened(): Opened[];
}

const SHOW_ITEMS = [
  '--session',
  '--print-reply',
  '--dest=org.freedesktop.FileManager1',
  '/org/freedesktop/FileManager1',
  'org.freedesktop.FileManager1.ShowItems',
];

export function createOpener(
  host: SurfaceHost,
  onlyRecords: () => boolean,
): { opener: Opener; control: OpenerControl } {
  const { services } = host;
  const { promises } = services.fs;
  const mac = services.platform === 'darwin';
  const history: Opened[] = [];

  /** Runs a program. Answers an error text, empty on success. */
  async function run(name: string, args: string[]): Promise<string> {
    if (onlyRecords()) return '';
    if (!host.hasDisplay) return 'No hay ninguna pantalla en la que abrirlo.';
    const program = desktopProgram(services, name);
    if (!program) return `Falta el programa ${name}.`;
    const code = await attemptAsync(() => within(services.clock, waits.opener, launch(services, program, args), 0));
    return code === 0 ? '' : 'Ninguna aplicación ha podido abrirlo.';
  }

  const open = (target: string) => run(mac ? 'open' : 'xdg-open', [target]);

  /** The desktop's program for plain texts; empty when it names none. */
  async function textEditor(): Promise<string> {
    const { clock, spawn, env } = services;
    const program = desktopProgram(services, 'xdg-mime');
    if (!program) return '';
    const question = spawn(program, ['query', 'default', 'text/plain'], { env, cwd: '/', stdio: 'pipe' });
    const answer = await attemptAsync(() => outputOf(clock, question, { timeoutMs: waits.opener }));
    return answer?.stdout.text.trim() ?? '';
  }

  async function openInTextEditor(path: string): Promise<string> {
    if (mac || onlyRecords()) return run('open', ['-t', path]);
    const editor = await textEditor();
    return editor ? run('gtk-launch', [editor, path]) : 'Falta un editor de texto.';
  }

  async function selectInFileManager(path: string): Promise<boolean> {
    if (mac) return !(await run('open', ['-R', path]));
    if (!services.env.DBUS_SESSION_BUS_ADDRESS) return false;
    // A comma would split the list.
    const address = pathToFileURL(path).href.replaceAll(',', '%2C');
    return !(await run('dbus-send', [...SHOW_ITEMS, `array:string:${address}`, 'string:']));
  }

  /**
   * The folder at a path, or the nearest above it. The path may run on below a file, and a desktop that is given a file
   * opens it, or runs it.
   */
  async function nearestFolder(path: string): Promise<string> {
    const status = await attemptAsync(() => promises.stat(path));
    return status?.isDirectory() || path === dirname(path) ? path : nearestFolder(dirname(path));
  }

  // Paths go out absolute and addresses with their scheme, so that neither can be taken for an option.
  return {
    opener: {
      async openPath(path) {
        remember(history, { kind: 'path', target: path });
        const found = await attemptAsync(() => promises.stat(path));
        return found ? open(resolve(path)) : 'No existe ese archivo o carpeta.';
      },
      async openText(path) {
        remember(history, { kind: 'text', target: path });
        return openInTextEditor(resolve(path));
      },
      async openExternal(address) {
        remember(history, { kind: 'external', target: address });
        const error = await open(new URL(address).href);
        if (error) throw new Error(error);
      },
      async showInFolder(path) {
        remember(history, { kind: 'folder', target: path });
        const full = resolve(path);
        const found = await attemptAsync(() => promises.lstat(full));
        if (found && (await selectInFileManager(full))) return '';
        const folder = await nearestFolder(dirname(full));
        // On a Mac the folder may itself be an application, which opening would run.
        return mac ? run('open', ['-R', folder]) : open(folder);
      },
    },
    control: { opened: () => [...history] },
  };
}
