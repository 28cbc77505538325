import { isAbsolute, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { attemptAsync } from '../../../base/answer.ts';
import type { Services } from '../../../base/main/services.ts';
import { desktopProgram, startCompanion } from './programs.ts';

const PICKERS: Record<string, (title: string, start: string) => string[]> = {
  zenity: (title, start) => ['--file-selection', '--directory', `--title=${title}`, `--filename=${join(start, '/')}`],
  kdialog: (title, start) => [`--title=${title}`, '--getexistingdirectory', start],
};

/** A picker that finds no display ends with the same code as one that was cancelled. */
const NO_DISPLAY = /(open|connect to) display/i;

async function runPicker(services: Services, program: string, args: string[]): Promise<string | null | undefined> {
  const child = startCompanion(services, program, args);
  const [code, output, complaints] = await Promise.all([
    new Promise((resolve) => child.on('close', resolve)),
    child.stdout ? text(child.stdout) : '',
    child.stderr ? text(child.stderr) : '',
  ]);
  const path = output.replace(/\n$/, '');
  if (code === 0 && isAbsolute(path)) return path;
  return code === 1 && !NO_DISPLAY.test(complaints) ? null : undefined;
}

/** The folder chosen in the desktop's own picker; null when cancelled, undefined when no picker works. */
export async function pickWithDesktop(
  services: Services,
  title: string,
  start: string,
): Promise<string | null | undefined> {
  for (const [name, argsOf] of Object.entries(PICKERS)) {
    const program = desktopProgram(services, name);
    const picked = program && (await attemptAsync(() => runPicker(services, program, argsOf(title, start))));
    if (picked !== undefined) return picked;
  }
  return undefined;
}
