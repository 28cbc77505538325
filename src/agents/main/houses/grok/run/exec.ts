// The one way to run a child of a Grok provider.
import type { ChildProcess } from 'node:child_process';
import { attempt, messageOf } from '../../../../../base/answer.ts';
import type { Cancel } from '../../../../../base/clock.ts';
import { waits } from '../../../../waits.ts';
import type { ExecOptions, Finished, GrokBinary, GrokExec, GrokHome, GrokLaunch, GrokPorts } from '../parts.ts';
import { grokFailureMessage } from '../wording.ts';
import { type KeptOutput, keepOutput, keepStream, type StreamName } from './output.ts';
import { reasonIn } from './result.ts';
import { createStart } from './start.ts';

export const UNTRUSTED = 'The Grok binary failed trust validation before spawn';

type Timer = 'limit' | 'silence' | 'force';

function exitFailure(output: KeptOutput, code: number | null, signal: string | null): Error {
  const fallback = `Grok stopped without returning a diagnostic (exit code ${code ?? 'unknown'}).`;
  return Object.assign(new Error(grokFailureMessage(reasonIn(output), fallback)), { code, signal });
}

function createTimers({ clock }: GrokPorts['services']) {
  const armed = new Map<Timer, Cancel>();
  return {
    /** Arms a timer, in place of the one that was armed under that name. Without a time there is none. */
    arm(timer: Timer, ms: number | undefined, run: () => void): void {
      armed.get(timer)?.();
      if (ms) armed.set(timer, clock.after(ms, run));
    },
    cancelAll(): void {
      for (const cancel of armed.values()) cancel();
    },
  };
}

/** Waits for the child's end. A failure carries what was printed until then. */
function finish({ services, processes }: GrokPorts, child: ChildProcess, options: ExecOptions): Promise<Finished> {
  const { input, timeoutMs, idleTimeoutMs, onOutput, compactStream, isOver = () => false } = options;
  const output = compactStream ? keepStream(undefined, undefined, compactStream) : keepOutput();
  const timers = createTimers(services);
  let stopReason: Error | undefined;

  return new Promise((resolve, reject) => {
    /** Ends with a failure, which is worded when all of the output is in. */
    function fail(failure: () => Error): void {
      timers.cancelAll();
      attempt(() => output.end(true));
      reject(Object.assign(failure(), { stdout: output.stdout, stderr: output.stderr }));
    }

    /** Stops the child. Only the first reason counts. */
    function stop(reason: Error): void {
      if (stopReason) return;
      stopReason = reason;
      processes.killTree(child, 'SIGTERM');
      timers.arm('force', waits.grokKill, () => {
        processes.killTree(child);
        timers.arm('force', waits.grokGone, () => fail(() => reason));
      });
    }

    const stopLate = () => stop(new Error('Grok timed out'));

    function hear(stream: StreamName, text: string): void {
      try {
        output.add(stream, text);
        onOutput?.(stream, text);
      } catch (failure) {
        stop(failure instanceof Error ? failure : new Error(messageOf(failure)));
      }
      if (!stopReason) timers.arm('silence', isOver() ? waits.staysAfterAnswer : idleTimeoutMs, stopLate);
    }

    child.on('error', (failure) => stopReason || fail(() => failure));
    child.on('close', (code, signal) => {
      // Whatever is left of its group.
      if (stopReason) processes.killTree(child);
      if (stopReason || code !== 0) {
        fail(() => stopReason ?? exitFailure(output, code, signal));
        return;
      }
      try {
        output.end(false);
      } catch (surplus) {
        fail(() => surplus as Error);
        return;
      }
      timers.cancelAll();
      resolve({ stdout: output.stdout, stderr: output.stderr, code, signal, child });
    });
    child.stdout?.setEncoding('utf8').on('data', (text: string) => hear('stdout', text));
    child.stderr?.setEncoding('utf8').on('data', (text: string) => hear('stderr', text));
    child.stdin?.end(input);
    timers.arm('limit', timeoutMs, stopLate);
    timers.arm('silence', idleTimeoutMs, stopLate);
  });
}

export function createGrokExec(ports: GrokPorts, home: GrokHome, binary: GrokBinary): GrokExec {
  const { start, startLaunch } = createStart(ports, home, binary);

  async function launchOf({ trustedLaunch }: ExecOptions): Promise<GrokLaunch> {
    const launch = trustedLaunch ?? (await binary._trustedLaunch());
    if (!launch) throw new Error(UNTRUSTED);
    return launch;
  }

  return async (command, args, options = {}) => {
    const launch = command === home.bin ? await launchOf(options) : undefined;
    // Started and listened to in one step: a failed start is told right after it.
    const child = launch ? startLaunch(launch, 'spawn', args, options) : start(command, args, options);
    options.onChild?.(child);
    return finish(ports, child, options);
  };
}
