import { describe, expect, it, vi } from 'vitest';
import { testContext } from '../../../test/context.ts';
import { createSubtasks } from './subtasks.ts';

function start() {
  const context = testContext();
  const state = { signedIn: true, room: true };
  const runClaudeSubtask = vi.fn(async () => ({ ok: true as const, text: '5 min' }));
  const subtasks = createSubtasks(context, {
    signIn: { isLoggedIn: () => state.signedIn },
    slots: { hayHuecoCli: () => state.room },
    runClaudeSubtask,
  });
  subtasks.register();
  return { ...context, ...subtasks, state, runClaudeSubtask };
}

describe('subtasks', () => {
  it('lays each configuration over the last', () => {
    const t = start();
    const steps = [
      [null, 'claude-haiku-4-5', true, false],
      [{ model: 'claude-sonnet-5', tasks: { eta: true } }, 'claude-sonnet-5', true, true],
      [{ tasks: { compact: false } }, 'claude-sonnet-5', false, true],
      [{ model: 7, tasks: 'all' }, 'claude-sonnet-5', false, true],
      [{ model: 'system' }, 'claude-haiku-4-5', false, true],
    ];
    for (const [config, ...expected] of steps) {
      t.send('subtask:config', config);
      expect([t.subtaskModel(), t.subtaskOn('compact'), t.subtaskOn('eta')]).toEqual(expected);
    }
    expect(t.subtaskOn('constructor')).toBe(false);
  });

  it('asks for an estimate only with a sign-in and a free slot', async () => {
    const t = start();
    const ask = () => t.invoke('subtask:estimate', { prompt: 'How long?', model: 'claude-haiku-4-5', timeoutMs: 2500 });
    expect(await ask()).toEqual({ ok: true, text: '5 min' });
    t.state.room = false;
    expect(await ask()).toEqual({ ok: false, error: 'ahora mismo no cabe otro proceso' });
    t.state.signedIn = false;
    expect(await ask()).toEqual({ ok: false });
    expect(t.runClaudeSubtask.mock.calls).toEqual([['How long?', 'claude-haiku-4-5', 2500]]);
  });
});
