import { describe, expect, it, vi } from 'vitest';
import { event, hang, lastCall, say, startClaudeDriver, testRun } from '../../../../test/claude-driver.ts';
import { manualClock } from '../../../../test/clock.ts';
import { isRunning } from '../../../../test/processes.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { asUnfinished } from '../../unfinished.ts';
import { killRunsOf, markStopped } from '../running-turns.ts';

describe('a stop', () => {
  it('answers at once, also when the CLI ignores TERM', async () => {
    const t = await startClaudeDriver();
    const stubborn: Step[] = [{ do: 'ignoreTerm' }, { do: 'grandchild', ignoreTerm: true }];
    const { result, reqId, reachesLastCall } = t.run([...stubborn, testRun, lastCall, hang]);
    await reachesLastCall();
    killRunsOf(reqId);
    const actions = ['Running: npm test', 'Using Last'];
    expect(await result).toEqual({ text: '', tokens: 0, aborted: true, actions, codexRan: false });
    await t.clock.advance(2000);
    await expect.poll(() => t.lastRun().grandchildren.some(isRunning)).toBe(false);
    await t.expectNothingLeft();
  });

  it('from inside a progress report silences the rest of that chunk', async () => {
    const t = await startClaudeDriver();
    const call = (name: string) => ({ type: 'tool_use', name });
    const line = `${JSON.stringify({ type: 'assistant', message: { content: [call('One'), call('Two')] } })}\n`;
    const onProgress = vi.fn(() => killRunsOf('inside'));
    const { result } = t.run([{ do: 'stdout', text: line + line }, hang], { reqId: 'inside', onProgress });
    expect(await result).toMatchObject({ aborted: true, actions: [asUnfinished('Using One')] });
    expect(onProgress).toHaveBeenCalledTimes(1);
  });

  const task = (subtype: string, more = {}) =>
    event({ type: 'system', subtype, task_id: 'w1', tool_use_id: 'toolu_0', ...more });
  const workflow: Step = { do: 'tool', name: 'Workflow', meanwhile: [task('task_started')] };
  const publish: Step = { do: 'run', command: 'npm publish', meanwhile: [lastCall, hang] };
  const again: Step = { do: 'run', command: 'npm test', meanwhile: [lastCall, hang] };
  const endOfCommand: Step = { do: 'run', command: 'npm test', exitCode: 1 };

  it.each<[string, NodeJS.Signals | 'stop', Step[], string[], string[]]>([
    ['a command', 'stop', [testRun, publish], ['Running: npm test'], ['Running: npm publish']],
    ['a command', 'SIGKILL', [testRun, publish], ['Running: npm test'], ['Running: npm publish']],
    // The CLI kills it and then tells of its end.
    ['a command', 'SIGTERM', [endOfCommand, publish], ['Running: npm test'], ['Running: npm publish']],
    ['a second try', 'stop', [testRun, again], [], ['Running: npm test']],
    ['a workflow', 'stop', [workflow, say('It runs.'), lastCall, hang], [], ['Using Workflow']],
    [
      'nothing',
      'stop',
      [workflow, task('task_notification', { status: 'completed' }), lastCall, hang],
      ['Using Workflow'],
      [],
    ],
  ])('tells %s that still ran apart from what was done: %s', async (_what, way, steps, done, cut) => {
    const t = await startClaudeDriver();
    const { result, failure, reqId, reachesLastCall } = t.run(steps);
    await reachesLastCall();
    await t.hangs();
    if (way === 'stop') killRunsOf(reqId);
    else process.kill(t.lastRun().pid, way);
    const { actions } = way === 'stop' ? await result : await failure;
    expect(actions?.filter((action) => !action.endsWith('Using Last'))).toEqual([...done, ...cut.map(asUnfinished)]);
  });

  it('ends the wait for an update without a launch', async () => {
    const t = await startClaudeDriver();
    t.ports.esperaActualizacion.mockReturnValue(new Promise(() => {}));
    const { result, reqId } = t.run('reply');
    markStopped(manualClock(), reqId);
    const nothing = { text: '', tokens: 0, inputTokens: 0, actions: [], skills: [], codexRan: false };
    expect(await result).toEqual({ ...nothing, aborted: true });
    expect(t.world.claude.runs()).toEqual([]);
    await t.expectNothingLeft();
  });
});
