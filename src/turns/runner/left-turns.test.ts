import { expect, test, vi } from 'vitest';
import { openRunner, RAN } from '../../../test/runner.ts';
import type { LeftTurn, ProgressEvent, RanTurn } from '../records.ts';
import type { RunnerPorts } from './ports.ts';

const LEFT: LeftTurn = { reqId: 'r', convId: 'c1', state: 'running', startedAt: 1, actions: [] };

/** A page that begins while the engine still has `left` of an earlier one. */
async function begin(...left: LeftTurn[]) {
  let answer = (_answer: RanTurn) => {};
  const answering = new Promise<RanTurn>((resolve) => {
    answer = resolve;
  });
  let tell = (_event: ProgressEvent) => {};
  const onProgress = (listener: typeof tell) => {
    tell = listener;
  };
  const api = { onProgress, leftTurns: async () => left, turnAnswer: vi.fn(() => answering), turnStored: vi.fn() };
  const opened = openRunner({
    api: { webMode: false, webExecutionBlocked: () => false, ...api } as unknown as RunnerPorts['api'],
  });
  await opened.runner.leftTurns.load();
  return { ...opened, ...api, answer, tell };
}

test('a chat takes up its own turn once, and what is typed meanwhile waits for its end', async () => {
  const page = await begin({ ...LEFT, convId: 'c9', reqId: 'other' }, LEFT);
  const { runner, clock, asked, turnAnswer, turnStored } = page;
  const chat = page.chat([{ role: 'user', content: 'Pinta', ts: 1 }], 'c1');
  expect([runner.leftTurns.isWaiting('c1'), runner.leftTurns.isWaiting('c2')]).toEqual([true, false]);
  runner.resume.maybeResume(chat.host);
  await page.write(chat, 'Y ahora el marco');
  await clock.advance(60_000);
  expect([chat.panel.reqId, chat.panel.queue.length, asked, turnAnswer.mock.calls]).toEqual(['r', 1, [], [['r']]]);

  page.answer(RAN);
  await clock.advance(0);
  expect(turnStored.mock.calls).toEqual([['r']]);
  const texts = asked.map(({ request: { messages = [] } }) => messages.filter(({ _system }) => !_system));
  expect(texts).toMatchObject([[{ content: 'Pinta' }, { content: 'Hecho' }, { content: 'Y ahora el marco' }]]);
  expect([runner.leftTurns.isWaiting('c1'), runner.leftTurns.takeUp(chat.host)]).toEqual([false, false]);
});

test('a turn that got its slot before its chat was opened no longer waits there', async () => {
  const page = await begin({ ...LEFT, progress: { tokens: 0, waits: 'Queda poca memoria libre' } });
  page.tell({ reqId: 'r', tokens: 0, waits: '' });
  const chat = page.chat([{ role: 'user', content: 'Pinta', ts: 1 }], 'c1');
  page.runner.resume.maybeResume(chat.host);
  expect(chat.seen).toContainEqual(['showNews', { summary: '', models: undefined, waits: '' }]);
});

test('a chat that has its reply already only tells so', async () => {
  const page = await begin({ ...LEFT, state: 'ended' });
  const { host } = page.chat(
    [
      { role: 'user', content: 'Pinta', ts: 1 },
      { role: 'assistant', content: 'Hecho', ts: 2 },
    ],
    'c1',
  );
  page.runner.resume.maybeResume(host);
  await page.clock.advance(60_000);
  expect([page.asked, page.turnAnswer.mock.calls, page.turnStored.mock.calls]).toEqual([[], [], [['r']]]);
  expect(page.runner.leftTurns.isWaiting('c1')).toBe(false);
});

test('a turn that a stopped chat did not go on with is over once the user has asked for something else', async () => {
  const { runner, chat, write, asked, clock } = await begin({ ...LEFT, state: 'cut', model: 'claude-old' });
  const stopped = chat([{ role: 'user', content: 'Pinta', ts: 1 }], 'c1');
  runner.stops.markUserStopped(stopped.host);
  runner.resume.maybeResume(stopped.host);
  await write(stopped, 'Mejor barre');
  await asked[0]?.fail('You have hit your limit');

  // The chat is opened again while that waits.
  const { host } = chat(stopped.disk.chats.get('c1')?.messages, 'c1');
  runner.resume.maybeResume(host);
  await clock.advance(1000);
  expect(asked.map(({ request }) => request.model)).toEqual(['claude-opus-5', 'claude-opus-5']);
});
