// The errors in which a Claude run ends. None of them repeats a credential that the CLI printed.
import type { ChildProcess } from 'node:child_process';
import { cortadoDesdeFuera, errorDeCorteExterno, senalDeSalida } from '../../../accounts/failures/external-kill.ts';
import { type CliFailureRecord, failureStatusOf, failureTextOf } from '../../../accounts/failures/limits.ts';
import { isClaudeOffline, isLastingRefusal, type RefusedRun } from '../../../accounts/failures/refusals.ts';
import type { Wording } from '../../../accounts/failures/wording.ts';
import type { House } from '../../../accounts/houses.ts';
import { codeOf } from '../../../base/answer.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { APP_NAME } from '../../../base/product.ts';
import { KiB } from '../../../base/sizes.ts';
import type { RunFailure } from '../../records.ts';
import type { Activity } from './activity.ts';
import { hookReason } from './hook-reason.ts';

type Exit = Pick<ChildProcess, 'exitCode' | 'signalCode'>;

/** The CLI's own refusal, its protection, which this application leaves on. */
const REFUSES_ROOT = /cannot be used with root/i;

export const NEEDS_NORMAL_USER = `Claude no funciona como administrador (root): abre ${APP_NAME} con un usuario normal.`;

/** How the CLI tells that its configuration is damaged. What it prints beside that is a command for a terminal. */
const CONFIGURATION_DAMAGED = /Claude configuration file at .+ is corrupted|Configuration error in .+\.claude\.json/;

const DAMAGED =
  'El archivo ~/.claude.json está dañado y Claude no puede leerlo. Cámbiale el nombre para que Claude cree otro, ' +
  'y vuelve a intentarlo.';

const WHOLE_STDERR_MAX = 4 * KiB;
/** The most that the user is shown of a failure. */
const STDERR_END = 500;

export const answerTooLarge = (): RunFailure =>
  new Error("Claude's answer was too large to be read. The unfinished task was preserved.");

export const refusedContinuation = (): RunFailure =>
  Object.assign(new Error('cruce anulado: otra cuenta o caducada'), {
    cruceAnulado: true,
    hadAction: false,
    actions: [],
    safeToReplay: true,
  });

const forUser = (sentence: string): RunFailure => Object.assign(new Error(sentence), { needsUser: true });

/** The failure of a start. When the working folder is gone, the system's own words blame the program. */
export function failedStart(fs: FileSystem, failure: Error, folder: string): RunFailure {
  if (codeOf(failure) === 'ENOENT' && folder && !fs.existsSync(folder)) {
    return forUser(`Claude could not start: its working folder does not exist (${folder}).`);
  }
  return failure;
}

const STOPPED_BY_HOOK = 'Un hook tuyo ha parado al agente';

export function stoppedByOwnHook(said: string, prompt: string): RunFailure {
  const reason = hookReason(said, prompt);
  // No provider has said a word, and the hook's must not be taken for one.
  const byProvider = { providerDiagnostic: '', providerStatus: 0 };
  return Object.assign(new Error(STOPPED_BY_HOOK + (reason ? `: ${reason}` : '.')), { ...byProvider, lasting: true });
}

export function failedResult(
  wording: Pick<Wording, 'friendlyCliError'>,
  house: House,
  record: CliFailureRecord,
  hide: (text: string) => string,
  run: RefusedRun,
): RunFailure {
  const providerDiagnostic = hide(failureTextOf(record));
  const sentence = wording.friendlyCliError({ ...record, result: providerDiagnostic }, house);
  return Object.assign(new Error(sentence), {
    providerDiagnostic,
    providerStatus: failureStatusOf(record),
    ...(isLastingRefusal(record, run) && { lasting: true }),
    ...(isClaudeOffline(record) && { offline: true }),
  });
}

/** The failure of a CLI that ended badly before it had answered. */
export function failedExit({ exitCode: code, signalCode }: Exit, stderr: string, readOnly: boolean): RunFailure {
  // Told to end, the CLI tidies up and exits with the signal's number in its code.
  const signal = senalDeSalida(code, signalCode, true);
  if (cortadoDesdeFuera(code, signal, stderr)) return errorDeCorteExterno(signal, [], readOnly);
  if (REFUSES_ROOT.test(stderr)) return forUser(NEEDS_NORMAL_USER);
  if (CONFIGURATION_DAMAGED.test(stderr)) return forUser(DAMAGED);
  const text = stderr.trim();
  // Of a long log, the end tells why the program died.
  const reason = text.length > WHOLE_STDERR_MAX ? text.slice(-STDERR_END).trim() : text;
  return new Error(
    reason || `Claude exited with code ${code} without returning a diagnostic. The unfinished task was preserved.`,
  );
}

/** Adds what the run had done, so that it is resumed rather than repeated. `cutBefore`: it was itself resumed so. */
export function withWorkDone(
  failure: RunFailure,
  { actions, skills, codexRan, models }: ReturnType<Activity['snapshot']>,
  { sesion, cutBefore }: { sesion?: string; cutBefore: boolean },
): RunFailure {
  const hadAction = cutBefore || actions.length > 0;
  return Object.assign(failure, {
    ...(sesion && { claudeSesion: sesion }),
    claudeSkills: skills,
    claudeCodexRan: codexRan,
    claudeImplicados: models,
    actions,
    hadAction,
    safeToReplay: failure.safeToReplay !== false && !hadAction,
  });
}
