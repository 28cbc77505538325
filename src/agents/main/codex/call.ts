// The starts of the CLI that serve one request: admission, launch, and the entry through which a stop reaches them.
import type { ChildProcess } from 'node:child_process';
import { codexStartError } from '../../../accounts/failures/codex-wording.ts';
import { activeCodexHome } from '../../../accounts/main/cli-homes.ts';
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import { subscriptionEnvForProvider } from '../../../accounts/main/credential-env.ts';
import { credencialDeProveedor } from '../../../accounts/main/turn-scope.ts';
import { attempt, messageOf } from '../../../base/answer.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { dataRoot, mayReadInstructions } from '../../../workspaces/main/index.ts';
import { ANY_GATE, GATED } from '../../directives.ts';
import { huellaPeticion, type RequestFingerprint } from '../continuation/fingerprints.ts';
import { type RunEntry, registerRun, removeRun, turnoCancelado, waitUnlessStopped } from '../running-turns.ts';
import { secretsOf, tokensOf, withoutSecrets } from '../secrets.ts';
import { type AnswerFile, createAnswerFile } from './answer-file.ts';
import { codexArguments } from './arguments.ts';
import { outcomeOf, watchChild } from './child.ts';
import type { CodexDriverPorts } from './ports.ts';
import type { CodexOutcome, CodexRun } from './records.ts';
import { sawPicture } from './seen-pictures.ts';
import { NO_TOKENS, type Tokens, tokensUntilNow } from './thread-tokens.ts';

export interface CodexCall {
  /** Starts the CLI once. Rejects only when the credential cannot be refreshed at the admission. */
  runOnce(): Promise<CodexOutcome>;
  /** Does the work. Nothing when the call was stopped before or during it; the work then goes on without it. */
  unlessStopped<T>(work: () => Promise<T>): Promise<T | undefined>;
  /** The text without the credentials that the last child was given. */
  conceal(text: string): string;
  /** The same for its answer, which loses nothing but the tokens. */
  concealTokens(text: string): string;
  end(): void;
}

export function beginCall(context: MainContext, ports: CodexDriverPorts, run: CodexRun): CodexCall {
  const { services, modes, profile } = context;
  const { reqId, resumeThread } = run;
  const input = run.sys ? `${run.sys}\n\n${run.prompt}` : run.prompt;
  const effort = ports.codexHome.clampCodexEffort(run.model);
  let entry: RunEntry | undefined;
  let request: RequestFingerprint | undefined;
  let secrets: string[] = [];
  let tokens: string[] = [];
  /** Whether this run was ended. A stop of the turn leaves a mark, but ending all runs leaves none. */
  let killed = false;
  let endWait = () => {};

  const isStopped = () => killed || turnoCancelado(reqId);
  const conceal = (text: string) => withoutSecrets(text, secrets);
  const progress = (summary: string, beside: string[]) =>
    void attempt(() => run.onProgress?.({ tokens: 0, summary, ...(beside.length > 0 && { beside }) }));

  async function unlessStopped<T>(work: () => Promise<T>): Promise<T | undefined> {
    if (isStopped()) return undefined;
    const working = work();
    const ended = new Promise<void>((resolve) => {
      endWait = resolve;
    });
    await waitUnlessStopped(reqId, Promise.race([working, ended]));
    return isStopped() ? undefined : working;
  }

  async function tokensUsed(): Promise<Tokens> {
    return resumeThread ? tokensUntilNow(services.fs, activeCodexHome(profile), resumeThread) : NO_TOKENS;
  }

  /** Looks for a picture that the agent has seen, where that matters for what it says. */
  async function notePictures({ text, threadId }: CodexOutcome): Promise<void> {
    const thread = threadId ?? resumeThread;
    if (!thread || !GATED.some((name) => text.includes(name))) return;
    if (await sawPicture(services.fs, activeCodexHome(profile), thread)) {
      attempt(() => run.onProgress?.({ tokens: 0, quoted: [ANY_GATE] }));
    }
  }

  function startChild(answerFile: AnswerFile): ChildProcess {
    const env = { ...ports.signIn.codexRunEnv(), ...subscriptionEnvForProvider('codex', modes) };
    const lease = credencialDeProveedor('codex');
    secrets = secretsOf(env, lease);
    tokens = tokensOf(env, lease);
    const dir = run.dir || dataRoot.zuvRootPath || services.folders.home;
    const args = codexArguments({
      ...run,
      dir,
      effort,
      answerFile: answerFile.path,
      macServer: attempt(() => ports.macServer()),
      withDocs: attempt(() => mayReadInstructions(context, dir)) ?? true,
    });
    // In a folder that is gone, a resumed run would go on with every command failing. The start fails instead.
    return ports.processes.spawn(cliPaths.CODEX_BIN, args, { cwd: dir, env, detached: true });
  }

  function launch(occupy: (child: ChildProcess) => void, earlier: Tokens): CodexOutcome | Promise<CodexOutcome> {
    if (killed) return outcomeOf({ aborted: true });
    const account = credencialDeProveedor('codex')?.account_id;
    let answerFile: AnswerFile | undefined;
    let child: ChildProcess;
    try {
      answerFile = createAnswerFile(services);
      child = startChild(answerFile);
    } catch (failure) {
      answerFile?.remove();
      return outcomeOf({ error: codexStartError(conceal(messageOf(failure))) });
    }
    occupy(child);
    const { outcome, stop } = watchChild(services.clock, ports, child, {
      ...run,
      input,
      answerFile,
      earlier,
      conceal,
      onLabel: progress,
      onQuoted: (quoted) => run.onProgress?.({ tokens: 0, quoted }),
      onTurnStarted(threadId) {
        const thread = threadId ?? resumeThread;
        if (!thread) return;
        request ??= huellaPeticion(input);
        ports.continuation.apuntaHiloTurno(reqId, thread, account, request);
      },
    });
    if (reqId && entry) removeRun(reqId, entry);
    entry = {
      proc: child,
      kill() {
        killed = true;
        endWait();
        stop();
      },
    };
    if (reqId) registerRun(reqId, entry);
    return outcome;
  }

  return {
    async runOnce() {
      let earlier = NO_TOKENS;
      const ready = unlessStopped(async () => {
        [earlier] = await Promise.all([tokensUsed(), ports.esperaActualizacion('codex')]);
      });
      const outcome = await ports.slots.withSlot('codex', run, (occupy) => launch(occupy, earlier), ready);
      if (outcome) await notePictures(outcome);
      return outcome ?? outcomeOf({ aborted: true });
    },
    unlessStopped,
    conceal,
    concealTokens: (text) => withoutSecrets(text, tokens),
    end() {
      if (reqId && entry) removeRun(reqId, entry);
    },
  };
}
