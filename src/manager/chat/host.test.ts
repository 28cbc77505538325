import { expect, test } from 'vitest';
import { memoryChat } from '../../../test/chat-host.ts';
import { manualClock } from '../../../test/clock.ts';
import { memoryStorage, openRunner } from '../../../test/runner.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import { restoredQueue } from '../../conversations/record/queue.ts';
import { storedQueue } from '../../conversations/record/stored-queues.ts';
import type { ChatMessage, QueuedMessage } from '../../conversations/records.ts';
import { digitOf } from './digit.ts';
import { storedManagerChat } from './host.ts';
import { withIds } from './old-queue.ts';

/** Page storage that takes so many more changes: then the page is dead. */
function mortal(storage: KeyValueStorage) {
  const life = { changes: Number.POSITIVE_INFINITY };
  const act = (change: () => void) => life.changes-- > 0 && change();
  const setItem = (key: string, value: string) => void act(() => storage.setItem(key, value));
  return {
    life,
    storage: { ...storage, setItem, removeItem: (key: string) => void act(() => storage.removeItem(key)) },
  };
}

function openPage(disk: KeyValueStorage, clock = manualClock()) {
  const { life, storage } = mortal(disk);
  const opened = openRunner({ storage }, clock);
  const chat = memoryChat([], null, clock, storage);
  const history: ChatMessage[] = [];
  const stored = storedManagerChat({ storage, clock }, chat.panel, history);
  const host: ChatHost = { ...chat.host, ...stored, mode: 'manager', isAgentOf: () => false };
  opened.chats.all = () => [host];
  chat.panel.queue = restoredQueue(storedQueue(storage, '__zuv__') ?? [], [], history).map((msg) => ({ msg }));
  return { ...opened, life, history, chat: { ...chat, host } };
}

const isSaid = ({ _hidden, _system }: ChatMessage) => !_hidden && !_system;

test('each message is answered once and in its order, wherever the page is killed', async () => {
  for (let changes = 0; changes < 40; changes++) {
    const disk = memoryStorage();
    const first = openPage(disk);
    await first.write(first.chat, 'Uno');
    await first.write(first.chat, 'Dos');
    first.life.changes = changes;
    await first.asked[0]?.answer('Hecho uno');
    await first.clock.advance(5000);

    const next = openPage(disk, manualClock(first.clock.now()));
    next.runner.resume.maybeResume(next.chat.host);
    await next.clock.advance(2000);
    await next.runner.queue.panelDrainOne(next.chat.host);
    await next.clock.advance(0);
    for (let at = 0; at < next.asked.length; at++) {
      await next.asked[at]?.answer('Hecho');
      await next.clock.advance(2000);
    }
    const said = next.history.filter(isSaid).map(({ role, content }) => (role === 'user' ? content : 'Hecho'));
    expect(said, `killed after ${changes} changes`).toEqual(['Uno', 'Hecho', 'Dos', 'Hecho']);
  }
});

test('old messages without an id: each saved one stands for one that waits', () => {
  const message = (text: string, more?: object): QueuedMessage => ({
    role: 'user',
    content: text,
    text,
    ts: 1,
    ...more,
  });
  const queue = [message('a'), message('a'), message('b', { _qid: 'b' })];
  const named = withIds(queue, [message('a', { _taskPending: true }), message('b')]);
  expect(named).toEqual([message('a', { _qid: expect.stringMatching(/^queue:/) }), queue[2]]);
});

const held = { ctrlKey: true, metaKey: false, altKey: false, shiftKey: false };

test.each<[string, object, number | undefined]>([
  ['a digit', { key: '3', code: 'Digit3' }, 3],
  ['a French digit, which is behind Shift', { key: '"', code: 'Digit3' }, 3],
  ['a French -, which makes the text smaller', { key: '-', code: 'Digit6' }, undefined],
  ['an arrow of the number pad, which moves by words', { key: 'ArrowLeft', code: 'Numpad4' }, undefined],
  ['the zero', { key: '0', code: 'Digit0' }, undefined],
  ['a letter', { key: 'p', code: 'KeyP' }, undefined],
  ['a digit with Alt', { key: '3', code: 'Digit3', altKey: true }, undefined],
])('%s', (_, press, digit) => {
  expect(digitOf({ ...held, ...press } as Parameters<typeof digitOf>[0])).toBe(digit);
});
