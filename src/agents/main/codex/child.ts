// One Codex child from its start to the first of its endings: stop, process error or close.
import type { ChildProcess } from 'node:child_process';
import { codexFailureBlob } from '../../../accounts/failures/codex-errors.ts';
import { codexStreamError } from '../../../accounts/failures/codex-events.ts';
import { codexStartError } from '../../../accounts/failures/codex-wording.ts';
import { cortadoDesdeFuera, errorDeCorteExterno } from '../../../accounts/failures/external-kill.ts';
import { attempt, messageOf } from '../../../base/answer.ts';
import type { Cancel, Clock } from '../../../base/clock.ts';
import { KiB } from '../../../base/sizes.ts';
import { createTail } from '../../../base/tail.ts';
import { waits } from '../../waits.ts';
import { hasExited } from '../processes/groups.ts';
import type { AnswerFile } from './answer-file.ts';
import type { CodexDriverPorts } from './ports.ts';
import type { CodexOutcome, CodexRun } from './records.ts';
import { spokenIn } from './spoken.ts';
import { type CodexStream, createCodexStream, type StreamListener } from './stream.ts';
import type { Tokens } from './thread-tokens.ts';

const STDERR_MAX = 256 * KiB;

type Report = ReturnType<CodexStream['close']>;

interface Watched extends Pick<CodexRun, 'reqId' | 'readOnly'>, StreamListener {
  input: string;
  answerFile: AnswerFile;
  conceal(text: string): string;
  /** What its thread had used before. */
  earlier: Tokens;
}

export interface WatchedChild {
  outcome: Promise<CodexOutcome>;
  /** Settles at once, without waiting for the child. Does nothing after an ending. */
  stop(): void;
}

/** The outcome of a run whose CLI said nothing, with what its ending adds. */
export function outcomeOf(ending: Partial<CodexOutcome>): CodexOutcome {
  return {
    text: '',
    errorBlob: '',
    stderrError: '',
    code: null,
    threadId: null,
    sawCompleted: false,
    usage: null,
    inputTokens: null,
    hadAction: false,
    actions: [],
    claudeRan: false,
    eventosError: [],
    errorsLost: false,
    ...ending,
  };
}

export function watchChild(
  clock: Clock,
  { processes, latency }: Pick<CodexDriverPorts, 'processes' | 'latency'>,
  child: ChildProcess,
  run: Watched,
): WatchedChild {
  const { answerFile } = run;
  const stream = createCodexStream(run, run.conceal, run.earlier);
  const stderr = createTail(STDERR_MAX);
  let settled = false;
  let cancelWaitForExit: Cancel | undefined;
  let resolve: (outcome: CodexOutcome) => void;
  const outcome = new Promise<CodexOutcome>((settleWith) => {
    resolve = settleWith;
  });

  function settle(ending: (report: Report) => Partial<CodexOutcome>): void {
    if (settled) return;
    settled = true;
    cancelWaitForExit?.();
    const report = stream.close();
    resolve(outcomeOf({ ...report, stderrError: stderr.text, ...ending(report) }));
  }

  function endChild(): void {
    processes.segadoInmediato(child);
    // Not only at the close, which a grandchild that holds the pipes puts off.
    if (hasExited(child)) answerFile.remove();
    else child.once('exit', answerFile.remove);
  }

  function stop(): void {
    settle(() => {
      endChild();
      return { aborted: true };
    });
  }

  /** Ends a run whose CLI stays after the end of its turn and prints nothing more. */
  function awaitExit(): void {
    cancelWaitForExit?.();
    cancelWaitForExit = undefined;
    if (settled || !stream.isOver()) return;
    cancelWaitForExit = clock.after(waits.staysAfterAnswer, () =>
      settle((report) => {
        const ending = closed(report, report.sawCompleted ? 0 : 1, null);
        endChild();
        // Its thread is not known to be whole.
        return { ...ending, code: null };
      }),
    );
  }

  function closed(report: Report, code: number | null, signal: string | null): Partial<CodexOutcome> {
    const streamError = codexStreamError(report.eventosError);
    const spoken = spokenIn(stderr.text, stderr.cut);
    // A turn that fails says why. One that is told from outside to end does so with code 1 and not a word.
    const wasTold = code === 1 && report.leftOpen && !spoken.trim();
    const endedBy = wasTold ? 'SIGTERM' : signal;
    if (!report.sawCompleted && cortadoDesdeFuera(code, endedBy, `${spoken}\n${streamError}`)) {
      const { message, externalKill, safeToReplay } = errorDeCorteExterno(endedBy, report.actions, run.readOnly);
      return { code, error: message, externalKill, safeToReplay };
    }
    const text = (code === 0 && answerFile.read().trim()) || report.lastMessage.trim();
    const errorBlob = codexFailureBlob(code, text, streamError, spoken, report.sawCompleted);
    return { code, text, errorBlob };
  }

  child.on('error', (failure) => {
    settle(() => ({ error: codexStartError(messageOf(failure)) }));
    answerFile.remove();
  });
  child.on('close', (code, signal) => {
    settle((report) => closed(report, code, signal));
    answerFile.remove();
  });
  // A child that could not start may have no pipes at all.
  for (const pipe of [child.stdout, child.stderr]) pipe?.on('error', () => {});
  child.stdout?.once('data', () => attempt(() => latency.marca(run.reqId, 'T6_primera_salida')));
  child.stdout?.on('data', (chunk: Buffer) => {
    if (settled) return;
    stream.push(chunk);
    awaitExit();
  });
  child.stderr?.setEncoding('utf8').on('data', (text: string) => settled || stderr.add(text));
  attempt(() => child.stdin?.end(run.input));

  return { outcome, stop };
}
