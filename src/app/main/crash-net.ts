import { join } from 'node:path';
import { attempt } from '../../base/answer.ts';
import { readFileBounded } from '../../base/main/read.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { traceOf } from './error-log.ts';

const RELAUNCH_GAP = 60_000;

export type Runtime = Pick<NodeJS.EventEmitter, 'on'> & { report?: Partial<NodeJS.ProcessReport> };

/** A write to the input of a child that has already died. */
function isBrokenPipe(failure: unknown): boolean {
  const { code, errno } = (failure ?? {}) as NodeJS.ErrnoException;
  return code ? code === 'EPIPE' : errno === -32;
}

/** Throws when the stamp cannot be written: without it, an error at every start would relaunch for ever. */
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
  let relaunchAsked = false;

  runtime.on('uncaughtExceptionMonitor', (failure) => context.logError(`uncaughtException ${traceOf(failure)}`));
  runtime.on('unhandledRejection', (failure) => context.logError(`unhandledRejection ${traceOf(failure)}`));
  runtime.on('uncaughtException', (failure) => {
    if (isBrokenPipe(failure)) return;
    attempt(() => {
      if (relaunchAsked || !claimRelaunch(context)) return;
      relaunchAsked = true;
      lifecycle.relaunch();
    });
    attempt(killAllRuns);
    lifecycle.exit(1);
  });

  // The report would otherwise hold the whole environment, keys included. Node leaves it out from 22.13 on.
  const report = {
    reportOnFatalError: true,
    filename: 'zuv-fatal-report.json',
    directory: context.profile,
    excludeEnv: true,
  };
  if (runtime.report) Object.assign(runtime.report, report);
}
