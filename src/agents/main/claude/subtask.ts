// One short question to a Claude model, outside any turn.
import type { ChildProcess } from 'node:child_process';
import { join } from 'node:path';
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import { turnsFolder } from '../../../accounts/main/turn-scope.ts';
import type { ModelId } from '../../../accounts/records.ts';
import { attempt } from '../../../base/answer.ts';
import { randomHex } from '../../../base/ids.ts';
import { outputOf } from '../../../base/main/output.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { whenEnded } from '../processes/groups.ts';
import { subtaskArgs, textOnly } from './cli-args.ts';
import { keyGuard } from './key-guard.ts';
import type { ClaudePorts } from './ports.ts';

export type SubtaskOutcome = { ok: true; text: string } | { ok: false; text?: string };

const TIMEOUT_MIN = 1_500;
const TIMEOUT_MAX = 20_000;
const ANSWER_MAX = MiB;

export interface UnqueuedPorts {
  processes: Pick<ClaudePorts['processes'], 'spawn'>;
  slots: Pick<ClaudePorts['slots'], 'countChild'>;
  signIn: ClaudePorts['signIn'];
}

/** Starts a Claude CLI without tools. It counts against the cap without queuing, and no turn's stop reaches it. */
export function startUnqueued(
  context: MainContext,
  ports: UnqueuedPorts,
  args: string[],
  cwd: string | undefined,
): ChildProcess {
  // Without tools, nothing in it has a use for the project's key.
  const { env } = ports.signIn.claudeRunEnv();
  // It may outlive its turn, or have none. What a crash leaves of it goes with the turns' folders.
  const folder = join(turnsFolder(context.profile), `suelto-${randomHex(8)}`);
  const removeFolder = () => attempt(() => context.services.fs.rmSync(folder, { recursive: true, force: true }));
  try {
    const settings = keyGuard(context, env, 'sin-hooks', { folder });
    const child = ports.processes.spawn(cliPaths.CLAUDE_BIN, [...args, ...textOnly(settings)], {
      cwd,
      env,
      detached: true,
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    whenEnded(child, removeFolder);
    ports.slots.countChild(child);
    return child;
  } catch (failure) {
    removeFolder();
    throw failure;
  }
}

/** Asks the question. Its child starts at once, or this rejects. */
export async function askOnce(
  context: MainContext,
  ports: Pick<ClaudePorts, 'processes' | 'slots' | 'effort' | 'signIn'>,
  question: { prompt: string; model: ModelId; timeoutMs?: number },
): Promise<SubtaskOutcome> {
  const { clock, folders } = context.services;
  const timeoutMs = Math.min(TIMEOUT_MAX, Math.max(TIMEOUT_MIN, Number(question.timeoutMs) || TIMEOUT_MAX));
  const child = startUnqueued(context, ports, subtaskArgs(ports.effort, question.model), folders.home);
  const output = outputOf(clock, child, { timeoutMs, max: ANSWER_MAX, signal: 'SIGTERM' });
  child.stdin?.end(question.prompt);
  const { code, stdout, timedOut } = await output;
  // One that ignores TERM would count against the cap for ever.
  if (timedOut) ports.processes.segadoInmediato(child);
  // What a failing CLI prints is its complaint, such as a limit notice, and no answer.
  if (stdout.cut || (!timedOut && code !== 0)) return { ok: false };
  const text = stdout.text.trim();
  // When a company's hook refuses the question, the CLI ends a normal answer with it.
  const isRepeated = question.prompt !== '' && text.endsWith(question.prompt.trim());
  return isRepeated ? { ok: false } : { ok: text !== '', text };
}
