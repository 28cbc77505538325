// The steps that need the helper program.
import { codeOf } from '../../../../base/answer.ts';
import { ayudanteArgs, PYTHON, printedCode } from '../python.ts';
import { NO_PYTHON, systemFailure } from './failures.ts';
import { type Fate, nombrePap } from './names.ts';
import { isSame, type Outside, type Place } from './place.ts';

const STEP_MS = 10_000;

const RENAME_NOREPLACE = 1;

/**
 * Has the helper program do one step. The descriptors become those of the program, from 3 on. After a failure the step
 * may have been done all the same.
 */
export function ayudante({ spawnSync }: Outside, descriptors: number[], step: string[]): void {
  const { error, status, stdout } = spawnSync(PYTHON, ayudanteArgs(step), {
    env: {},
    cwd: '/',
    stdio: ['ignore', 'pipe', 'ignore', ...descriptors],
    encoding: 'utf8',
    timeout: STEP_MS,
    killSignal: 'SIGKILL',
  });
  if (codeOf(error) === 'ENOENT') throw systemFailure('python3 is missing', NO_PYTHON);
  if (error || status !== 0) throw systemFailure('no se pudo mover', 'EIO');
  const code = printedCode(stdout);
  if (!code) return;
  // This is how a drive says that it can neither exchange names nor refuse to replace one.
  const isUnfit = code === 'EINVAL' && step[0] !== 'm';
  throw systemFailure('no se pudo mover', isUnfit ? 'ENOTSUP' : code);
}

/** Does the step; a failure counts only when the folders do not show that it was done. */
export function unlessDone(step: () => void, isDone: () => boolean): void {
  try {
    step();
  } catch (failure) {
    if (!isDone()) throw failure;
  }
}

/** Gives an entry another name, in the same folder or another, and never replaces anything. */
export function renombra2(place: Place, from: number, name: string, to: number, newName: string): void {
  const entry = place.mira(from, name);
  unlessDone(
    () => ayudante(place, [from, to], ['r', name, newName, String(RENAME_NOREPLACE)]),
    () => isSame(entry, place.mira(to, newName)) && !isSame(entry, place.mira(from, name)),
  );
}

/** Moves an entry to the explorer's trash. Answers where in the root it lies now. */
export function moveToTrash(place: Place, from: number, name: string, names: string[], fate: Fate) {
  const folder = place.propia('papelera-web');
  const newName = nombrePap(place.now(), names, fate);
  renombra2(place, from, name, folder, newName);
  return { folder, path: `.zuv/papelera-web/${newName}` };
}
