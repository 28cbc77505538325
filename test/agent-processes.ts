// Real child processes behind the wrapper of agent work, and shell scripts that end well or badly.
import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { once } from 'node:events';
import { expect, onTestFinished, vi } from 'vitest';
import { createProcesses } from '../src/agents/main/processes/index.ts';
import { waits } from '../src/agents/waits.ts';
import { attempt } from '../src/base/answer.ts';
import type { Environment } from '../src/base/main/services.ts';
import { testContext } from './context.ts';
import { isRunning } from './processes.ts';
import { createWorld } from './world.ts';

// Each script prints the id of the process that a test must see end, once that process is ready.
export const STUBBORN_MEMBER = `sh -c 'trap "" TERM; echo $$; exec sleep 600' & wait`;
export const STUBBORN_LEADER = `trap "" TERM; echo $$; exec sleep 600`;
export const PLAIN = 'echo $$; exec sleep 600';

export const gone = (pid: number) => expect.poll(() => isRunning(pid), { timeout: 20_000 }).toBe(false);

export function endWithTest(pid: number): void {
  onTestFinished(() => void (isRunning(pid) && attempt(() => process.kill(pid, 'SIGKILL'))));
}

export function openProcesses(world = createWorld()) {
  const context = testContext({ world });
  const kill = vi.spyOn(context.services.machine, 'kill');
  const entornoFinalCompat = vi.fn((env: Environment) => env);
  const processes = createProcesses(context, { entornoFinalCompat });
  onTestFinished(() => processes.killAllRuns());

  async function ready(child: ChildProcess) {
    const pid = Number.parseInt(String(await once(child.stdout as NodeJS.ReadableStream, 'data')), 10);
    endWithTest(pid);
    return pid;
  }
  async function start(script: string, options: SpawnOptions = { detached: true }) {
    const child = processes.spawn('sh', ['-c', script], options);
    const [exit, close] = [once(child, 'exit'), once(child, 'close')];
    return { child, id: child.pid as number, exit, close, pid: await ready(child) };
  }
  const signals = () => kill.mock.calls.filter(([, signal]) => signal !== 0);
  const grace = () => context.clock.advance(waits.killAfterTerm);
  return { ...context, ...processes, entornoFinalCompat, kill, signals, ready, start, grace };
}
