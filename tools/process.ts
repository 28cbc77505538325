import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { constants } from 'node:os';
import { outliveOutput } from '../src/base/main/terminal.ts';

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP', 'SIGQUIT'] as const;

/** Makes a signal an ordinary exit, whose listeners run. While a child is followed, that child decides. */
export function exitOnSignals(): void {
  for (const signal of SIGNALS) {
    process.on(signal, () => process.listenerCount(signal) > 1 || process.exit(128 + constants.signals[signal]));
  }
}

/** Hands the child our signals and answers its exit code once its outputs have closed. */
async function follow(child: ChildProcess): Promise<number> {
  const forward = (signal: NodeJS.Signals) => child.kill(signal) || child.stdout?.destroy();
  for (const signal of SIGNALS) process.on(signal, forward);
  try {
    const [code] = await once(child, 'close');
    return code ?? 1;
  } finally {
    for (const signal of SIGNALS) process.off(signal, forward);
  }
}

export function runInTerminal(script: string, args: string[], env: NodeJS.ProcessEnv): Promise<number> {
  return follow(spawn(process.execPath, [script, ...args], { stdio: 'inherit', env }));
}

/** A relaunched application inherits the output, so this waits for the last of them. */
export function runApplication(script: string, env: NodeJS.ProcessEnv): Promise<number> {
  const child = spawn(process.execPath, [script], { stdio: ['inherit', 'pipe', 'inherit'], env });
  // `pipe` would end at the first failure, and an output that nobody empties would hold up the application.
  child.stdout.on('data', (chunk) => process.stdout.write(chunk));
  outliveOutput();
  return follow(child);
}
