import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, it } from 'vitest';
import { setWaits } from '../../../../test/attempts.ts';
import { event, hang, lastCall, say, startClaudeDriver, testRun } from '../../../../test/claude-driver.ts';
import { manualClock } from '../../../../test/clock.ts';
import { isRunning } from '../../../../test/processes.ts';
import type { Step } from '../../../../test/standins/index.ts';
import { cliPaths } from '../../../accounts/main/cli-paths.ts';
import { MINUTE } from '../../../base/durations.ts';
import { waits } from '../../waits.ts';
import { NOTA_REANUDA } from '../continuation/notes.ts';

describe('a resumed session', () => {
  const filler = event({ type: 'result', result: 'No response requested.' });

  it('is decided by its last result', async () => {
    const t = await startClaudeDriver();
    const cruce = await t.session();
    const refusal = event({ type: 'result', is_error: true, result: 'Interrupted.' });
    const { result, reachesLastCall } = t.run([refusal, lastCall, { do: 'gate', name: 'on' }, say('Real.')], { cruce });
    await reachesLastCall();
    await t.clock.advance(1000);
    t.world.claude.open('on');
    expect(await result).toMatchObject({ text: 'Real.', sesion: cruce.sid });
    expect(t.lastRun().args.slice(-2)).toEqual(['--resume', cruce.sid]);
  });

  it('does not pass off its filler as the answer of work that was cut', async () => {
    const t = await startClaudeDriver();
    const { failure } = t.run([filler, testRun, { do: 'kill', signal: 'SIGKILL' }], { cruce: await t.session() });
    expect(await failure).toMatchObject({ externalKill: true, safeToReplay: false });
  });

  it('keeps its answer when a process left behind holds the pipes', async () => {
    const t = await startClaudeDriver();
    const { result } = t.run([{ do: 'grandchild' }, say('Served.')], { cruce: await t.session() });
    await t.awaitsTimer(150);
    await t.clock.advance(150);
    expect(await result).toMatchObject({ text: 'Served.' });
    await t.clock.advance(5000);
    await t.expectNothingLeft();
  });

  it('keeps it too when the exit is heard before the result', async () => {
    const t = await startClaudeDriver();
    const cruce = await t.session();
    const afterTheExit = `while kill -0 $$; do sleep 0.01; done; echo '{"type":"result","result":"Late."}'`;
    const holdThePipes = `while [ -e "$0" ]; do sleep 0.05; done`;
    cliPaths.CLAUDE_BIN = join(t.world.folder, 'late-claude');
    writeFileSync(cliPaths.CLAUDE_BIN, `#!/bin/sh\n(${afterTheExit}; ${holdThePipes}) &\n`, { mode: 0o755 });
    const { result } = t.run('reply', { cruce });
    await t.awaitsTimer(150);
    await t.clock.advance(150);
    expect(await result).toMatchObject({ text: 'Late.' });
    await t.clock.advance(5000);
    await t.expectNothingLeft();
  });

  it('answers a minute after its last word when the CLI stays, and ends all that is left of it', async () => {
    // Unlike any other timer's.
    setWaits(waits, { staysAfterAnswer: 59_999 });
    const t = await startClaudeDriver();
    const cruce = await t.session();
    const gate = (name: string): Step => ({ do: 'gate', name });
    const lives = event({ type: 'system', subtype: 'task_progress' });
    const server: Step = { do: 'grandchild', ignoreTerm: true };
    const { result, progress } = t.run(
      [filler, server, gate('a'), say('Real.'), { do: 'finish' }, gate('b'), lives, hang],
      {
        cruce,
      },
    );
    const isAt = (name: string) => expect.poll(() => t.lastRun().waitingAt).toBe(name);
    await isAt('a');
    for (let minute = 0; minute < 60; minute++) await t.clock.advance(MINUTE);
    t.world.claude.open('a');
    await t.awaitsTimer(waits.staysAfterAnswer);
    await t.clock.advance(waits.staysAfterAnswer - 1);
    t.world.claude.open('b');
    await expect.poll(() => progress).toHaveLength(1);
    await t.clock.advance(waits.staysAfterAnswer - 1);
    expect(t.slots.liveCount()).toBe(1);
    await t.clock.advance(1);
    expect(await result).toMatchObject({ text: 'Real.' });
    expect(t.slots.liveCount()).toBe(0);
    await t.clock.advance(waits.killAfterTerm);
    await expect.poll(() => t.lastRun().grandchildren.some(isRunning)).toBe(false);
    await t.expectNothingLeft();
  });

  it.each([
    ['another account', { cuenta: 3 }],
    ['55 minutes', { at: manualClock().now() - 55 * MINUTE }],
  ])('is refused before the launch after %s', async (_name, change) => {
    const t = await startClaudeDriver();
    const failure = await t.run('reply', { cruce: { sid: 'abc', cuenta: 0, at: t.clock.now(), ...change } }).failure;
    expect(failure.message).toBe('cruce anulado: otra cuenta o caducada');
    expect({ ...failure }).toEqual({ cruceAnulado: true, hadAction: false, actions: [], safeToReplay: true });
    expect(t.world.claude.runs()).toEqual([]);
    await t.expectNothingLeft();
  });

  it('after a cut gets only the note, starts from the work before, and is never safe to replay', async () => {
    const t = await startClaudeDriver();
    const { sid } = await t.session();
    t.entries.set('cut', { sid, acciones: [], skills: ['pdf'], codexRan: true, implicados: ['Claude', 'GPT'] });
    t.world.claude.script('crash');
    const { failure, progress } = t.run('reply', { reqId: 'cut', cruce: { sid: 'other', cuenta: 9, at: 0 } });
    expect(await failure).toMatchObject({
      ...{ hadAction: true, safeToReplay: false },
      ...{ claudeSesion: sid, claudeSkills: ['pdf'], claudeCodexRan: true, claudeImplicados: ['Claude', 'GPT'] },
    });
    expect(t.lastRun().stdin).toBe(NOTA_REANUDA);
    expect(progress).toEqual([{ tokens: 0, models: ['Claude', 'GPT'] }]);
  });
});
