import { readdirSync, readFileSync, realpathSync, rmSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import { MODEL, startClaudeDriver } from '../../../../test/claude-driver.ts';
import { put } from '../../../../test/files.ts';
import { turnsFolder } from '../../../accounts/main/turn-scope.ts';
import { raiseBarrier } from '../barriers.ts';
import { guardedSettings } from './key-guard.ts';

describe('the one-shot call', () => {
  it('waits out an update, then asks without any tool', async () => {
    const t = await startClaudeDriver();
    const barrier = raiseBarrier('claude');
    const answer = t.driver.runClaudeSubtask('How long?', MODEL);
    await t.clock.advance(0);
    expect(t.slots.liveCount()).toBe(0);
    barrier.release();
    expect(await answer).toEqual({ ok: true, text: 'Done.' });
    expect(t.lastRun()).toMatchObject({ cwd: realpathSync(t.world.home), stdin: 'How long?' });
    const settings = JSON.stringify({ ...guardedSettings({}, {}), disableAllHooks: true });
    expect(t.lastRun().args.join(' ')).toBe(
      `-p --model ${MODEL} --effort high --dangerously-skip-permissions --settings ${settings} --setting-sources user --tools  --disallowedTools mcp__mac,mcp__*`,
    );
    await t.expectNothingLeft();
  });

  it.each([
    [500, 1500],
    [60_000, 20_000],
    [undefined, 20_000],
  ])('with a limit of %s waits %s ms, and ends a CLI that ignores TERM', async (given, waited) => {
    const t = await startClaudeDriver();
    t.world.claude.script('stubborn');
    const answer = t.driver.runClaudeSubtask('Well?', MODEL, given);
    await t.hangs();
    expect(t.slots.liveCount()).toBe(1);
    expect(t.delays()).toContain(waited);
    await t.clock.advance(waited + 2000);
    expect(await answer).toEqual({ ok: false, text: '' });
    await t.expectNothingLeft();
  });

  it("leaves no copy of the user's settings", async () => {
    const t = await startClaudeDriver();
    put(t.world.home, { '.claude/settings.json': '{"apiKeyHelper":"echo password"}' });
    t.world.claude.script('stubborn');
    const answer = t.driver.runClaudeSubtask('Well?', MODEL);
    await t.hangs();
    const { args } = t.lastRun();
    const settings = readFileSync(args[args.indexOf('--settings') + 1] ?? '', 'utf8');
    expect(JSON.parse(settings)).toMatchObject({ apiKeyHelper: 'echo password', disableAllHooks: true });
    await t.clock.advance(22_000);
    await answer;
    await t.expectNothingLeft();
    rmSync(t.world.claude.path);
    expect(await t.driver.runClaudeSubtask('Well?', MODEL)).toEqual({ ok: false });
    expect(readdirSync(turnsFolder(t.context.profile))).toEqual([]);
  });

  it('answers no for a refusal, a model of another house and a missing CLI', async () => {
    const t = await startClaudeDriver();
    t.world.claude.script('limit');
    expect(await t.driver.runClaudeSubtask('Well?', MODEL)).toEqual({ ok: false });
    expect(await t.driver.runClaudeSubtask('Well?', 'gpt-5.5')).toEqual({ ok: false });
    expect(t.world.claude.runs()).toHaveLength(1);
    t.world.claude.script([
      { do: 'say', text: 'UserPromptSubmit operation blocked by hook: no\n\nOriginal prompt: Well?' },
    ]);
    expect(await t.driver.runClaudeSubtask('Well?', MODEL)).toEqual({ ok: false });
    rmSync(t.world.claude.path);
    expect(await t.driver.runClaudeSubtask('Well?', MODEL)).toEqual({ ok: false });
    await t.expectNothingLeft();
  });
});
