import { expect, test } from 'vitest';
import { openRunner } from '../../../../test/runner.ts';
import { MINUTE } from '../../../base/durations.ts';
import { readUsageNote } from '../../../chat/usage-note.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';

/** A runner with a manager's chat, in which the user waits for an answer. */
function withManager() {
  const opened = openRunner();
  const manager = opened.chat([{ role: 'user', content: 'Hola' }], '__zuv_manager__');
  opened.chats.manager = () => manager.host;
  const notices = () => manager.panel.history.slice(1).flatMap(({ content }) => readUsageNote(content) ?? []);
  return { ...opened, ...manager, post: opened.runner.limits.postUsageNotice, notices };
}

test('a notice tells the limit, the account and when it came, and answers nothing', () => {
  const { clock, disk, notices, panel, post, seen } = withManager();
  clock.setNow(new Date(2026, 0, 7, 9, 5).getTime());
  post("You've hit your\n token limit — resets in 3 h 37 min (12:42).", 'gpt-5.5');
  expect(notices()).toEqual([
    {
      body: "You've hit your token limit — resets in 3 h 37 min (12:42).\nCodex - abcd***gh@ejemplo.es",
      stamp: '07 ene, 09:05',
    },
  ]);
  expect([panel.history.at(-1)?.uresetAt, lastIsUnanswered(panel.history)]).toEqual([clock.now() + 13_020_000, true]);
  expect([seen.length, disk.chats.get('__zuv_manager__')?.messages?.length]).toEqual([1, 2]);
});

const LIMIT = 'Usage limit reached';

test.each<[name: string, first: string, later: number, second: string, notices: number]>([
  ['whose minutes count down', 'resets in 33 min', 1, 'resets in 32 min', 1],
  ['whose hours count down to a time', 'resets in 3 h 1 min (14:30)', 5, 'resets in 2 h 56 min (14:30)', 1],
  ['that lifts at another time', 'resets in 3 h 1 min (14:30)', 5, 'resets in 7 h 0 min (18:35)', 2],
  ['that lasts longer', 'resets in 3 h', 1, 'resets in 6 h', 2],
  ['that still lasts', 'resets in 3 h', 40, 'resets in 3 h', 1],
  ['that has lifted', 'resets in 35 min', 40, 'resets in 35 min', 2],
  ['of unknown length', LIMIT, 10, LIMIT, 1],
  ['of unknown length, much later', LIMIT, 40, LIMIT, 2],
])('the same account hits a limit %s', (_name, first, later, second, count) => {
  const { clock, notices, post } = withManager();
  post(first, 'claude-opus-5');
  clock.setNow(clock.now() + later * MINUTE);
  post(second, 'claude-sonnet-4-6');
  expect(notices()).toHaveLength(count);
});

test('three agents on one account make one notice, and another account makes its own', async () => {
  const { asked, chat, notices, write } = withManager();
  for (const model of ['claude-opus-5', 'claude-fable-5', 'claude-haiku-4-5', 'gpt-5.5']) {
    const agent = chat();
    agent.panel.model = model;
    await write(agent, 'Trabaja');
    await asked.at(-1)?.fail("You've hit your token limit — resets in 2 h 0 min (14:30).", { safeToReplay: true });
  }
  expect(notices().map(({ body }) => body.split('\n')[1])).toEqual([
    'Claude - abcd***gh@ejemplo.es',
    'Codex - abcd***gh@ejemplo.es',
  ]);
});

test.each([
  ['ab@x.es', 'Claude - a***@x.es'],
  ['abcd@x.es', 'Claude - a***@x.es'],
  ['abcdef@x.es', 'Claude - abcd***@x.es'],
  ['abcdefgh@x.es', 'Claude - abcd***gh@x.es'],
  ['@x.es', 'Claude'],
  ['', 'Claude'],
])('the account %j reads as %j', (email, line) => {
  const models = { emailOf: () => email } as never;
  expect(openRunner({ models }).runner.limits.houseAccountLine('kimi:k2')).toBe(line);
});
