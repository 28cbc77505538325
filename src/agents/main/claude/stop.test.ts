import { describe, expect, it, vi } from 'vitest';
import { hang, lastCall, startClaudeDriver, testRun } from '../../../../test/claude-driver.ts';
import { manualClock } from '../../../../test/clock.ts';
import { isRunning } from '../../../../test/processes.ts';
import type { Step } from '../../../../test/standins/index.ts';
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
    expect(await result).toMatchObject({ aborted: true, actions: ['Using One'] });
    expect(onProgress).toHaveBeenCalledTimes(1);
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
