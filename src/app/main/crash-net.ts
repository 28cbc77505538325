import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { isRecord, parseJson } from '../../base/json.ts';
import { readFileBounded } from '../../base/main/read.ts';
import { writeFileWhole } from '../../base/main/write.ts';
import { MiB } from '../../base/sizes.ts';
import { isServerEngine, type MainContext } from '../../bridge/main/context.ts';
import { traceOf } from './error-log.ts';

const RELAUNCH_GAP = 60_000;
const FATAL_REPORT = 'zuv-fatal-report.json';

export type Runtime = Pick<NodeJS.EventEmitter, 'on'> & { report?: Partial<NodeJS.ProcessReport> };

/** Whether a write has failed because the child that should read it has already died. */
function isBrokenPipe(failure: unknown): boolean {
  const { code, errno } = (failure ?? {}) as NodeJS.ErrnoException;
  return code ? code === 'EPIPE' : errno === -32;
}

/**
 * Whether the application may start again by itself, as it may once a minute. Throws when that cannot be noted: an
 * error at every start would then relaunch for ever.
 */
function claimRelaunch({ services: { fs, clock }, profile }: MainContext): boolean {
  const file = join(profile, '.last-crash-relaunch');
  const stamp = readFileBounded(fs, file, 64);
  const last = (stamp.ok && Number.parseInt(stamp.text, 10)) || 0;
  if (clock.now() - last <= RELAUNCH_GAP) return false;
  fs.writeFileSync(file, String(clock.now()));
  return true;
}

export function installCrashNet(context: MainContext, runtime: Runtime, killAllRuns: () => void): void {
  const { lifecycle } = context.shell;
  // A server has a supervisor for that, and a second process would hold the profile.
  let mayRelaunch = !context.modes.ZUV_WEB_MODE && !isServerEngine(context.modes);
  // Whoever has chosen to quit does not want the application back.
  lifecycle.beforeQuit(() => {
    mayRelaunch = false;
  });

  // Agents run in process groups of their own, so nothing else ends them with this process.
  runtime.on('exit', () => attempt(killAllRuns));
  runtime.on('uncaughtExceptionMonitor', (failure) => context.logError(`uncaughtException ${traceOf(failure)}`));
  runtime.on('unhandledRejection', (failure) => context.logError(`unhandledRejection ${traceOf(failure)}`));
  runtime.on('uncaughtException', (failure) => {
    if (isBrokenPipe(failure)) return;
    attempt(() => {
      if (!mayRelaunch || !claimRelaunch(context)) return;
      mayRelaunch = false;
      lifecycle.relaunch();
    });
    attempt(killAllRuns);
    lifecycle.exit(1);
  });

  const report = { reportOnFatalError: true, filename: FATAL_REPORT, directory: context.profile, excludeEnv: true };
  if (runtime.report) Object.assign(runtime.report, report);
}

/**
 * Takes the environment out of the last fatal report. Before Node 22.13 it stands there whole, keys included, and
 * people pass such a report on.
 */
export function stripFatalReport({ services: { fs }, profile }: MainContext): void {
  const file = join(profile, FATAL_REPORT);
  const read = readFileBounded(fs, file, 8 * MiB);
  if (!read.ok || !read.text.includes('"environmentVariables"')) return;
  const report = parseJson(read.text);
  if (isRecord(report))
    writeFileWhole(fs, file, JSON.stringify({ ...report, environmentVariables: undefined }, null, 2));
  else fs.rmSync(file);
}
