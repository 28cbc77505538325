// The cheap question before a pass: a shell command, whose exit code alone says whether there is something to do.
import type { SignIn } from '../../accounts/main/sign-in/index.ts';
import type { Processes } from '../../agents/main/processes/index.ts';
import { registerRun, removeRun } from '../../agents/main/running-turns.ts';
import { messageOf } from '../../base/answer.ts';
import { type Output, outputOf } from '../../base/main/output.ts';
import type { Services } from '../../base/main/services.ts';
import { isAbsence } from '../../base/main/status.ts';
import { FOLDER_GONE } from '../../turns/folder-gone.ts';
import type { GateAnswer, GateRequest } from '../channels.ts';
import { GATE_TIMED_OUT, waits } from '../waits.ts';

const OUTPUT_MAX = 20_000;
const ERROR_MAX = 500;

/** How a shell ends that cannot run the command, or does not find it. */
const NOT_RUN = [126, 127];

export interface GatePorts {
  processes: Pick<Processes, 'spawn' | 'killTree'>;
  /** Lets a `codex` in the command find the application's configuration and sign-in. */
  signIn: Pick<SignIn, 'codexEnv'>;
}

const refusal = (error: string, unanswered: GateAnswer['unanswered'] = 'failed'): GateAnswer => ({
  fired: false,
  output: '',
  error,
  unanswered,
});

/** The end of a text, without the half of a character at which it may be cut. */
const endOf = (text: string, max: number) =>
  text
    .slice(-max)
    .replace(/^[\udc00-\udfff]/, '')
    .trim();

export function createGate({ clock }: Services, { processes, signIn }: GatePorts) {
  /** Runs the gate's command. Nothing when it was stopped. */
  async function run({ cmd, cwd, reqId }: GateRequest): Promise<Output | undefined> {
    const child = processes.spawn('/bin/sh', ['-c', cmd], {
      cwd: cwd || undefined,
      env: signIn.codexEnv(),
      detached: true,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    // A tail that is full drops its first half.
    const ended = outputOf(clock, child, { timeoutMs: waits.gate, max: 2 * OUTPUT_MAX });
    const entry = { kill() {} };
    const stopped = new Promise<undefined>((resolve) => {
      entry.kill = () => {
        processes.killTree(child);
        resolve(undefined);
      };
    });
    if (reqId) registerRun(reqId, entry);
    try {
      const output = await Promise.race([ended, stopped]);
      if (output?.timedOut) processes.killTree(child);
      return output;
    } finally {
      if (reqId) removeRun(reqId, entry);
    }
  }

  /** Asks the gate. Never rejects. */
  return async (request: GateRequest): Promise<GateAnswer> => {
    if (!request.cmd?.trim()) return { fired: true, output: '' };
    try {
      const ended = await run(request);
      if (!ended) return refusal('aborted', 'stopped');
      if (ended.timedOut) return refusal(GATE_TIMED_OUT);
      const output = endOf(ended.stdout.text, OUTPUT_MAX);
      if (ended.code === 0) return { fired: true, output, error: '' };
      // Without a code, a signal has ended it.
      const bare = ended.code === null ? 'killed' : `exit ${ended.code}`;
      const answer: GateAnswer = { fired: false, output, error: endOf(ended.stderr.text, ERROR_MAX) || bare };
      return ended.code === null || NOT_RUN.includes(ended.code) ? { ...answer, unanswered: 'failed' } : answer;
    } catch (failure) {
      // The system blames the shell: "spawn /bin/sh ENOENT".
      return refusal(request.cwd && isAbsence(failure) ? FOLDER_GONE : messageOf(failure));
    }
  };
}
