/*
 * Builds one chat over a storage that outlives it, so a test can end a page at a chosen write and
 * open the next one on the same disk. The wrapped storage goes to the runner, the memory chat and
 * the stored chat alike, so one counter covers the writes of all three. The waiting queue is then
 * read back from it, and `resume` sets the chat going.
 */
import type { KeyValueStorage } from '../src/base/storage.ts';
import type { ChatHost } from '../src/conversations/live/host.ts';
import { restoredQueue } from '../src/conversations/record/queue.ts';
import { storedQueue } from '../src/conversations/record/stored-queues.ts';
import type { ChatMessage } from '../src/conversations/records.ts';
import type { storedLoopChat } from '../src/loops/agent/host.ts';
import type { storedManagerChat } from '../src/manager/chat/host.ts';
import { memoryChat } from './chat-host.ts';
import { manualClock } from './clock.ts';
import { openRunner, type Scripted } from './runner.ts';

/** Page storage that takes so many more changes: then the page is dead. */
function mortal(disk: KeyValueStorage) {
  const life = { changes: Number.POSITIVE_INFINITY };
  // With `changes` at 2, two changes reach the disk; the third finds 0 and is dropped without an
  // error, like those after it. Infinity less one stays Infinity, so by default nothing is
  // dropped.
  const act = (change: () => void) => life.changes-- > 0 && change();
  const storage: KeyValueStorage = {
    ...disk,
    setItem: (key, value) => void act(() => disk.setItem(key, value)),
    removeItem: (key) => void act(() => disk.removeItem(key)),
  };
  return { life, storage };
}

interface Opening extends Partial<Pick<ChatHost, 'mode' | 'directives'>> {
  disk: KeyValueStorage;
  stored: typeof storedManagerChat | typeof storedLoopChat;
  clock?: ReturnType<typeof manualClock>;
  runner?: Scripted;
}

/** A page with the chat of the manager or of the loop agent, as its storage holds it. */
export function openOwnChat({ disk, stored, clock = manualClock(), runner, ...more }: Opening) {
  const { life, storage } = mortal(disk);
  // `storage` comes after the spread, so a runner given by the test cannot bring one that bypasses
  // the counter.
  const opened = openRunner({ ...runner, storage }, clock);
  const memory = memoryChat([], null, clock, storage);
  const history: ChatMessage[] = [];
  const host: ChatHost = {
    ...memory.host,
    isAgentOf: () => false,
    ...stored({ storage, clock }, memory.panel, history),
    ...more,
  };
  opened.chats.all = () => [host];
  const waiting = storedQueue(storage, host.keys().queue ?? '') ?? [];
  memory.panel.queue = restoredQueue(waiting, [], history).map((msg) => ({ msg }));
  const chat = { ...memory, host };
  return {
    ...opened,
    life,
    history,
    chat,
    say: (text: string) => opened.write(chat, text),
    /** Goes on as the next page does at its start. */
    async resume() {
      opened.runner.resume.maybeResume(host);
      // Time moves by hand here: what is due within these 2000 ms gets its turn before a waiting
      // message is taken.
      await clock.advance(2000);
      await opened.runner.queue.panelDrainOne(host);
      await clock.advance(0);
    },
    /** What both sides have said. */
    said: () =>
      history.flatMap(({ content, _hidden, _system, _aviso }) => (_hidden || _system || _aviso ? [] : content)),
  };
}
