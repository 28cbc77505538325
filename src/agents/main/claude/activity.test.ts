import { expect, it } from 'vitest';
import { ACCIONES_INCOMPLETAS } from '../../../accounts/failures/external-kill.ts';
import { ACTIONS_MAX, createActivity } from './activity.ts';

it('stays bounded under endless different calls, and says that its list is incomplete', () => {
  const activity = createActivity(
    'claude',
    undefined,
    { sid: 's', acciones: ['Before'], skills: [], codexRan: false },
    String,
    () => {},
  );
  activity.noteToolCall({ name: 'x'.repeat(100_000) });
  for (let n = 0; n < 2 * ACTIONS_MAX; n++) {
    activity.noteToolCall({ name: 'Read', input: { path: `.zuv/skills/s${n}/f${n}` } });
    activity.noteToolCall({ name: 'Task', input: { model: `m${n}` } });
  }
  const { actions, skills, models } = activity.snapshot(false);
  expect([actions[0], actions.at(-1), actions.length]).toEqual(['Before', ACCIONES_INCOMPLETAS, ACTIONS_MAX + 1]);
  expect(Math.max(actions[1]?.length ?? 0, skills.length, models.length)).toBeLessThan(1000);
});

it('survives a call whose fields are tens of megabytes', () => {
  const activity = createActivity('claude', undefined, undefined, String, () => {});
  activity.noteToolCall({ name: 'Task', input: { model: 'a-'.repeat(30e6), command: `codex${';'.repeat(60e6)}` } });
  expect(activity.snapshot(true)).toMatchObject({ codexRan: true, models: ['Claude', expect.stringMatching(/^A A /)] });
});
