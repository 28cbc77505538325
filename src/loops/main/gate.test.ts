import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { endWithTest, gone } from '../../../test/agent-processes.ts';
import { testContext } from '../../../test/context.ts';
import { createProcesses } from '../../agents/main/processes/index.ts';
import { killRegisteredRuns, killRunsOf, liveReqs } from '../../agents/main/running-turns.ts';
import { FOLDER_GONE } from '../../turns/folder-gone.ts';
import type { GateAnswer, GateRequest } from '../channels.ts';
import { waits } from '../waits.ts';
import { register } from './index.ts';

function open() {
  const context = testContext();
  const processes = createProcesses(context, { entornoFinalCompat: (env) => env });
  const spawn = vi.spyOn(processes, 'spawn');
  onTestFinished(() => processes.killAllRuns());
  const codexEnv = () => ({ PATH: context.world.env.PATH, CODEX_HOME: '/own' });
  register({ ...context, agents: { processes }, accounts: { signIn: { codexEnv } } });
  const gate = (request: GateRequest) => context.invoke('loop:gate', request) as Promise<GateAnswer>;
  return { ...context, processes, spawn, gate };
}

const fired = (output: string): GateAnswer => ({ fired: true, output, error: '' });
const quiet = (error: string, output = ''): GateAnswer => ({ fired: false, output, error });
const failed = (error: string): GateAnswer => ({ ...quiet(error), unanswered: 'failed' });

test.each<[what: string, cmd: string, answer: GateAnswer]>([
  ['that finds something', 'echo " two new  "; echo aside >&2', fired('two new')],
  ['that finds nothing', 'echo none; exit 1', quiet('exit 1', 'none')],
  ['that says why not', 'echo no network >&2; exit 7', quiet('no network')],
  ['that is no command', 'zuv-no-such-command', failed(expect.stringContaining('not found') as unknown as string)],
  ['that may not be run', '/etc/passwd 2>&-', failed('exit 126')],
  ['that is killed', 'kill -9 $$', failed('killed')],
  ['that would read its input', 'cat', fired('')],
  ['that needs the application’s own sign-in', 'echo $CODEX_HOME', fired('/own')],
  ['that prints much', 'printf "%030000d"; printf "%020000d" 7', fired(`${'0'.repeat(19_999)}7`)],
  ['whose characters come in pieces', 'printf "\\303"; sleep 0.05; printf "\\251"', fired('é')],
])('a gate %s', async (_what, cmd, answer) => {
  expect(await open().gate({ cmd })).toEqual(answer);
});

test('without a command the pass is simply due', async () => {
  const { gate, spawn } = open();
  expect(await gate({ cmd: ' \n', reqId: 'r1' })).toEqual({ fired: true, output: '' });
  expect(spawn).not.toHaveBeenCalled();
});

test('it runs in the folder of its workspace, and not at all when that is gone', async () => {
  const { gate, world } = open();
  expect(await gate({ cmd: 'pwd', cwd: world.folder })).toEqual(fired(world.folder));
  expect(await gate({ cmd: 'pwd', cwd: join(world.folder, 'gone') })).toEqual(failed(FOLDER_GONE));
});

const stopped: GateAnswer = { ...quiet('aborted'), unanswered: 'stopped' };

test.each<[what: string, end: (opened: ReturnType<typeof open>) => unknown, expected: GateAnswer]>([
  ['half a minute', ({ clock }) => clock.advance(waits.gate), failed('gate timed out')],
  ['a stop of its pass', () => killRunsOf('r1'), stopped],
  ['a quit', () => killRegisteredRuns(), stopped],
])('%s ends a gate with all that it has started', async (_what, end, expected) => {
  const opened = open();
  const answer = opened.gate({ cmd: `sh -c 'trap "" TERM; echo $$ >&2; sleep 600' & wait`, reqId: 'r1' });
  const child = opened.spawn.mock.results[0]?.value;
  const pid = Number(await new Promise((said) => child.stderr.once('data', said)));
  endWithTest(pid);
  expect(liveReqs()).toContain('r1');
  await end(opened);
  expect(await answer).toEqual(expected);
  await gone(pid);
  expect(liveReqs()).toEqual([]);
});
