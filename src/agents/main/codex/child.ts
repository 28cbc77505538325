// One Codex child from its start to the first of its endings: stop, silence, process error or close.
import type { ChildProcess } from 'node:child_process';
import { codexFailureBlob } from '../../../accounts/failures/codex-errors.ts';
import { codexStreamError } from '../../../accounts/failures/codex-events.ts';
import { CODEX_STUCK, codexStartError } from '../../../accounts/failures/codex-wording.ts';
import { cortadoDesdeFuera, errorDeCorteExterno } from '../../../accounts/failures/external-kill.ts';
import { attempt, messageOf } from '../../../base/answer.ts';
import { KiB } from '../../../base/sizes.ts';
import { createTail } from '../../../base/tail.ts';
import { waits } from '../../waits.ts';
import { hasExited } from '../processes/groups.ts';
import type { AnswerFile } from './answer-file.ts';
import type { CodexDriverPorts } from './ports.ts';
import type { CodexOutcome, CodexRun } from './records.ts';
import { type CodexStream, createCodexStream, type StreamListener } from './stream.ts';

const STDERR_MAX = 256 * KiB;

type Report = ReturnType<CodexStream['close']>;

interface Watched extends Pick<CodexRun, 'reqId' | 'readOnly'>, StreamListener {
  input: string;
  answerFile: AnswerFile;
  conceal(text: string): string;
}

export interface WatchedChild {
  outcome: Promise<CodexOutcome>;
  /** Settles at once, without waiting for the child. Does nothing after an ending. */
  stop(): void;
}

/** Of a run whose CLI said nothing. */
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
  { processes, latency }: Pick<CodexDriverPorts, 'processes' | 'latency'>,
  child: ChildProcess,
  run: Watched,
): WatchedChild {
  const { answerFile } = run;
  const stream = createCodexStream(run, run.conceal);
  const stderr = createTail(STDERR_MAX);
  const silence = processes.vigilaSilencio({ presupuesto: waits.silenceBudget, proc: child, alMorir: giveUp });
  let settled = false;
  let resolve: (outcome: CodexOutcome) => void;
  const outcome = new Promise<CodexOutcome>((settleWith) => {
    resolve = settleWith;
  });

  function settle(ending: (report: Report) => Partial<CodexOutcome>): void {
    if (settled) return;
    settled = true;
    silence.para();
    const report = stream.close();
    resolve(outcomeOf({ ...report, stderrError: stderr.text, ...ending(report) }));
  }

  function stop(): void {
    settle(() => {
      processes.segadoInmediato(child);
      // Not only at the close, which a grandchild that holds the pipes puts off.
      if (hasExited(child)) answerFile.remove();
      else child.once('exit', answerFile.remove);
      return { aborted: true };
    });
  }

  /** The child has exited long ago, and something that it started holds the pipes. */
  function giveUp(): void {
    settle((report) => {
      // A turn that ended well keeps its answer, and is not paid for a second time.
      const finished = report.sawCompleted && child.exitCode === 0;
      const ending = finished ? closed(report, 0, null) : { error: CODEX_STUCK, stuck: true };
      processes.finishStop(child);
      answerFile.remove();
      return ending;
    });
  }

  function closed(report: Report, code: number | null, signal: string | null): Partial<CodexOutcome> {
    const streamError = codexStreamError(report.eventosError);
    if (!report.sawCompleted && cortadoDesdeFuera(code, signal, `${stderr.text}\n${streamError}`)) {
      const { message, externalKill, safeToReplay } = errorDeCorteExterno(signal, report.actions, run.readOnly);
      return { code, error: message, externalKill, safeToReplay };
    }
    const text = (code === 0 && answerFile.read().trim()) || report.lastMessage.trim();
    const errorBlob = codexFailureBlob(code, text, streamError, stderr.text, report.sawCompleted, stderr.cut);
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
    silence.vivo();
    stream.push(chunk);
  });
  child.stderr?.setEncoding('utf8').on('data', (text: string) => {
    if (settled) return;
    silence.vivo();
    stderr.add(text);
  });
  attempt(() => child.stdin?.end(run.input));

  return { outcome, stop };
}
