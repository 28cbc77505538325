// A chat whose turns a test starts, answers and breaks off.
import type { ChatMessage } from '../src/conversations/records.ts';
import type { RunnerPorts } from '../src/turns/runner/ports.ts';
import { openRunner } from './runner.ts';

/** What any turn must leave in `left()`, however it ended. */
export const FREE = { isWorking: false, isBusy: false, isFinalizing: false };

export const said = (content: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  role: 'user',
  content,
  ...more,
});

/** A chat with one task, and what the page around it sees of its turns. */
export function chatWithTask(ports: Partial<RunnerPorts> = {}, history = [said('Pinta')]) {
  const working: boolean[] = [];
  const opened = openRunner({ showWorking: (isWorking) => void working.push(isWorking), ...ports });
  const { runner, chats } = opened;
  const stored: string[] = [];
  const drained: string[] = [];
  runner.leftTurns.stored = (reqId) => void stored.push(reqId);
  runner.queue.panelDrainOne = async ({ panel }) => drained.push(panel.convId ?? '') > 0;
  const chat = opened.chat(history);
  return {
    ...opened,
    ...chat,
    chat,
    working,
    stored,
    drained,
    start: (automatic = false) => runner.runs.start(chat.host, { automatic }),
    texts: () => chat.panel.history.map(({ content }) => content),
    left: () => ({
      isWorking: working.at(-1),
      isBusy: chat.panel.busy,
      isFinalizing: Boolean(chat.panel._finalizing) || runner.runs.finalizing() > 0 || chats._convFinalizing.size > 0,
    }),
  };
}
