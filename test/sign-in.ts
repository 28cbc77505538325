import { expect, onTestFinished, vi } from 'vitest';
import { loadCliPaths } from '../src/accounts/main/cli-paths.ts';
import type { AgentClis } from '../src/accounts/main/ports.ts';
import { createSignIn } from '../src/accounts/main/sign-in/index.ts';
import type { GrokStatus } from '../src/accounts/records.ts';
import { createProcesses } from '../src/agents/main/processes/index.ts';
import { createSecrets } from '../src/vault/main/index.ts';
import { createAuthBroker } from '../src/web/main/auth/index.ts';
import type { AuthBroker } from '../src/web/main/ports.ts';
import type { AuthAttempt } from '../src/web/records.ts';
import { testContext } from './context.ts';
import { systemError, watchedFs } from './faults.ts';
import type { Command, Standin } from './standins/index.ts';

export const SIGNED_OUT = { loggedIn: false, email: '' };

/** The sign-ins as a start sets them up, over the stand-in programs. The same `world` again is the next start. */
export async function openSignIn(options: Parameters<typeof testContext>[0] = {}) {
  /** The file operations that fail from now on, by name. */
  const refused = new Set<string>();
  const fs = watchedFs(({ name }) => {
    if (refused.has(name)) throw systemError('EIO');
  });
  const context = testContext({ ...options, services: { fs, ...options.services } });
  await loadCliPaths(context);
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  onTestFinished(processes.killAllRuns);
  const clis = {
    spawn: processes.spawn,
    segadoInmediato: processes.segadoInmediato,
    hasBarrier: vi.fn(() => false),
    esperaActualizacion: vi.fn(async () => {}),
    ensureRuntime: vi.fn<AgentClis['ensureRuntime']>(async () => {}),
    ensureCodex: vi.fn<AgentClis['ensureCodex']>(async () => {}),
  };
  const grok: GrokStatus = { ...SIGNED_OUT, installed: false, userId: '', authMode: '' };
  const secrets = createSecrets(context, { vaultFile: () => null, rootIsThere: () => true });
  const broker = createAuthBroker(context.services, processes);
  const signIn = createSignIn(context, { secrets, clis, grok: { authInfo: async () => grok }, web: broker });
  signIn.register();
  const { claude, codex } = context.world;
  return { ...context, claude, codex, grok, clis, secrets, signIn, broker, refused };
}

/** Waits until a run of that command stands at the gate, or at `hang`. */
export async function heldAt(program: Standin, command: Command, gate: string): Promise<void> {
  await expect.poll(() => program.runs(command).map((run) => run.waitingAt), { timeout: 20_000 }).toContain(gate);
}

/** What a user elsewhere sees of a sign-in, once its program has told its link. */
export async function shownBy(broker: Pick<AuthBroker, 'state'>, timeout = 20_000): Promise<AuthAttempt> {
  await expect.poll(() => broker.state()?.url, { timeout }).toBeTruthy();
  return broker.state() ?? expect.fail('nothing is shown');
}
