// What the loop agent has done last, for the overview of all agents, until the user has seen it there.
import type { Clock } from '../../base/clock.ts';
import { firstText, parseJson, recordOf } from '../../base/json.ts';
import { _trimWords } from '../../base/prose.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { ChatMessage } from '../../conversations/records.ts';

const KEY = 'loopChatDone';
const TASK_WORDS = 8;
const SOME_TASK = 'Tarea de bucles';

export interface LoopChatDone {
  text: string;
  /** The key of the line, by which the user's review is known. */
  rk: string;
}

export function loopChatDone(storage: KeyValueStorage): LoopChatDone | null {
  const { text, rk } = recordOf(parseJson(readStored(storage, KEY)));
  return typeof text === 'string' && typeof rk === 'string' ? { text, rk } : null;
}

export const saveLoopChatDone = (storage: KeyValueStorage, done: LoopChatDone | null) =>
  void writeStored(storage, KEY, JSON.stringify(done));

export function doneLineOf(history: readonly ChatMessage[], clock: Pick<Clock, 'now'>): LoopChatDone {
  const asked = history.findLast(({ role, _system, _hidden }) => role === 'user' && !_system && !_hidden);
  // The content of a message without words tells the agent to read its files.
  const files = asked?.attachments?.map(({ name }) => name).join(', ');
  const task = _trimWords(firstText(asked?.text, files, asked?.content), TASK_WORDS) || SOME_TASK;
  return { text: `Bucles: ${task}`, rk: `loops|${clock.now().toString(36)}` };
}
