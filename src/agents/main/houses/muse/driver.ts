// Runs one request on Meta's CLI.
import type { ChildProcess } from 'node:child_process';
import {
  ACCIONES_INCOMPLETAS,
  cortadoDesdeFuera,
  errorDeCorteExterno,
} from '../../../../accounts/failures/external-kill.ts';
import { cliPaths } from '../../../../accounts/main/cli-paths.ts';
import type { Accounts } from '../../../../accounts/main/index.ts';
import { credencialDeProveedor } from '../../../../accounts/main/turn-scope.ts';
import { attempt, messageOf } from '../../../../base/answer.ts';
import type { Cancel } from '../../../../base/clock.ts';
import { KiB } from '../../../../base/sizes.ts';
import { createTail } from '../../../../base/tail.ts';
import type { MainContext } from '../../../../bridge/main/context.ts';
import type { RunResult } from '../../../records.ts';
import { waits } from '../../../waits.ts';
import type { MacServer } from '../../codex/records.ts';
import type { Latency } from '../../latency.ts';
import type { Processes } from '../../processes/index.ts';
import { type RunEntry, registerRun, removeRun } from '../../running-turns.ts';
import { tokensOf, withoutSecrets } from '../../secrets.ts';
import type { Slots } from '../../slots/index.ts';
import type { IsolatedRun, MuseHouse } from '../isolated-run.ts';
import { buildMuseArgs, buildMuseEnv } from './command.ts';
import { failedRun } from './failure.ts';
import { museToken, prepareMuseHome, writeMusePrompt } from './homes.ts';
import type { Muse } from './index.ts';
import { lectorMuse } from './stream.ts';

export interface MuseDriverPorts {
  muse: Muse;
  processes: Pick<Processes, 'spawn' | 'killTree' | 'segadoInmediato'>;
  slots: Pick<Slots, 'withSlot'>;
  latency: Pick<Latency, 'marca'>;
  effort: Pick<Accounts['effort'], 'esfuerzoDe'>;
  macServer(): MacServer | null | undefined;
}

const STDERR_MAX = 256 * KiB;
const SENTENCE_MAX = 300;
const INSTALLING = 'Meta (Muse Code) se está instalando — vuelve a intentarlo en un minuto.';

/** The result when nothing was started, and so nothing done. */
const neverStarted = (failure: unknown, otherwise: string): RunResult => ({
  error: messageOf(failure).slice(0, SENTENCE_MAX) || otherwise,
  hadAction: false,
  safeToReplay: true,
});

export function createMuseDriver({ services: { fs, clock } }: MainContext, ports: MuseDriverPorts): MuseHouse {
  const { muse, processes, effort, latency, slots } = ports;

  /** Installs Muse. After a failure the run is tried all the same: it tells the user what is missing. */
  async function install(): Promise<void> {
    try {
      await muse.ensureMeta();
    } catch (failure) {
      console.error('Muse install:', messageOf(failure).slice(0, SENTENCE_MAX));
    }
  }

  // While no failure is recorded the installation counts as still under way, so the run may be
  // repeated. After a recorded failure it may not.
  function notInstalled(): RunResult {
    const failure = muse.installFailure();
    const error = failure ? `No se pudo instalar Meta (Muse Code): ${failure}` : INSTALLING;
    return { error, hadAction: false, safeToReplay: !failure };
  }

  // The prompt file is written before the arguments because they need its path. If building them
  // or the environment throws, the file is removed here, since launch has not yet received the
  // path.
  function prepare({ prompt, cwd, model, readOnly }: IsolatedRun) {
    const root = muse.metaRoot();
    const mac = readOnly ? null : attempt(ports.macServer);
    const home = prepareMuseHome(fs, root, mac, readOnly);
    const promptFile = writeMusePrompt(fs, root, home, prompt);
    try {
      const args = buildMuseArgs({ model, readOnly, cwd, promptFile, effort: effort.esfuerzoDe('muse', model) });
      return { args, promptFile, env: buildMuseEnv(cliPaths.CLAUDE_ENV, home) };
    } catch (failure) {
      fs.rmSync(promptFile, { force: true });
      throw failure;
    }
  }

  // Turns the child's events into one result. Output goes to the reader as it comes, and the
  // result is settled on 'error' or 'close', whichever is first; a later resolve has no effect.
  // The run stays registered until then.
  function follow(child: ChildProcess, { reqId, readOnly, onProgress }: IsolatedRun): Promise<RunResult> {
    const reader = lectorMuse(undefined, (quoted) => attempt(() => onProgress({ tokens: 0, quoted })));
    const stderr = createTail(STDERR_MAX);
    const lease = credencialDeProveedor('meta');
    // The lease's access token is replaced by the one museToken gives for the CLI's file, so that
    // this is the one hidden in the texts.
    const secrets = tokensOf({}, lease && { ...lease, access_token: museToken(lease.cli_file) });
    const conceal = (said: string) => withoutSecrets(said, secrets);
    /** A run that may only read has changed nothing, whatever ended it. */
    const doubtful = { hadAction: !readOnly, safeToReplay: readOnly };
    let aborted = false;
    /** It had to be ended after its answer. */
    let stayed = false;
    let cancelWaitForExit: Cancel | undefined;
    const entry: RunEntry = {
      proc: child,
      kill() {
        // This is set before the child is ended, so that the close handler reports an abort and
        // not a cut from outside.
        aborted = true;
        processes.segadoInmediato(child);
      },
    };
    if (reqId) registerRun(reqId, entry);

    // Each chunk of output starts the wait anew, but only once the reader has seen the end of the
    // answer. A child that then stays silent for the whole wait is ended.
    function awaitExit(): void {
      cancelWaitForExit?.();
      cancelWaitForExit = undefined;
      if (aborted || !reader.isOver()) return;
      cancelWaitForExit = clock.after(waits.staysAfterAnswer, () => {
        stayed = true;
        processes.segadoInmediato(child);
      });
    }

    child.stdout?.once('data', () => latency.marca(reqId, 'T6_primera_salida'));
    child.stdout?.on('data', (chunk: Buffer) => {
      reader.feed(chunk);
      // This must follow the feeding, because it asks the reader whether this very chunk ended the
      // answer.
      awaitExit();
      attempt(() => onProgress({ tokens: 0 }));
    });
    child.stderr?.setEncoding('utf8').on('data', stderr.add);

    return new Promise<RunResult>((resolve) => {
      // Node also emits 'error' for a child that did start, for instance when it cannot be killed.
      // With a pid the doubtful values therefore override those of neverStarted: a run that may
      // write then gets hadAction true and safeToReplay false.
      child.on('error', (failure) =>
        resolve({ ...neverStarted(failure, 'Meta execution failed.'), ...(child.pid && doubtful) }),
      );
      // 'close' comes after the output streams have ended, unlike 'exit', so the reader and the
      // tail of stderr have everything by now.
      child.on('close', (code, signal) => {
        cancelWaitForExit?.();
        const told = reader.fin();
        // Secrets are hidden before the branches below, so both the shown text and the report for
        // failedRun hold the concealed words.
        const report = { ...told, text: conceal(told.text), reason: conceal(told.reason) };
        const { text, tokens, model, actions } = report;
        // Of a tool that still ran at a cut, the stream has not told.
        const known = actions.length > 0 ? [...actions, ACCIONES_INCOMPLETAS] : [];
        // The abort is tested first, because ending the child also produces a signal that would
        // look like a cut from outside.
        if (aborted) return resolve({ text: '', aborted: true, actions: known, hadAction: !readOnly });
        // A read-only run with entries in vistas is refused even if it also gave text.
        const isRefused = readOnly && report.vistas.length > 0;
        // An end that this driver forced after the answer is not a cut from outside, hence the
        // test of stayed: the text already received is still returned below.
        if (!isRefused && !stayed && cortadoDesdeFuera(code, signal, stderr.text)) {
          const error = errorDeCorteExterno(signal).message;
          return resolve({ error, externalKill: true, actions: known, ...doubtful });
        }
        if (isRefused || !text.trim()) {
          return resolve(failedRun(report, readOnly, code, conceal(stderr.text)));
        }
        // A read-only run reports no action, whatever the stream told.
        const hadAction = !readOnly && report.hadAction;
        resolve({ text, tokens, model: model ? `meta:${model}` : undefined, actions, hadAction });
      });
    }).finally(() => reqId && removeRun(reqId, entry));
  }

  // Until the child exists, problems come back as results, not exceptions. From then on follow
  // gives the result, and the prompt file is kept until it settles because the CLI reads it by
  // path.
  function launch(run: IsolatedRun, occupy: (child: ChildProcess) => void): RunResult | Promise<RunResult> {
    if (!muse.metaInstalled()) return notInstalled();
    let prepared: ReturnType<typeof prepare>;
    try {
      prepared = prepare(run);
    } catch (failure) {
      return neverStarted(failure, 'Meta isolation failed.');
    }
    const { args, env, promptFile } = prepared;
    const removePrompt = () => void attempt(() => fs.rmSync(promptFile, { force: true }));
    let child: ChildProcess;
    try {
      // The child gets no standard input, as its prompt is in the file. The other two streams are
      // piped for follow to read.
      const stdio = ['ignore' as const, 'pipe' as const, 'pipe' as const];
      child = processes.spawn(muse.bin(), args, { cwd: run.cwd, env, detached: true, stdio });
    } catch (failure) {
      removePrompt();
      return neverStarted(failure, 'Meta failed to start.');
    }
    // The slot learns of the child before it is followed.
    occupy(child);
    return follow(child, run).finally(removePrompt);
  }

  return {
    async metaRun(run) {
      // The installation begins before the slot is requested, and its promise is handed over as
      // ready. It does not reject when installing fails, so launch tests metaInstalled again.
      const ready = muse.metaInstalled() ? undefined : install();
      const result = await slots.withSlot('meta', run, (occupy) => launch(run, occupy), ready);
      // No result from the slot means that the run gave none, and it is reported as aborted.
      return result ?? { text: '', tokens: 0, aborted: true };
    },
  };
}
