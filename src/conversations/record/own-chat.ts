// The chats that lie in page storage, and so answer without waiting: the manager's and the loop agent's.
import type { Clock } from '../../base/clock.ts';
import { parseJson, recordOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { LiveChat } from '../live/chat.ts';
import type { ChatHost, ChatKeys, ChatProof, PendingContinuation, StuckBudget } from '../live/host.ts';
import { proofsHold } from '../proof-check.ts';
import type { ChatMessage } from '../records.ts';
import { stateOf, troubleOf } from './derive.ts';
import { checkpointIn, checkpointKey, storedOf, taskProofOf } from './sent.ts';
import { storeQueue } from './stored-queues.ts';

export interface OwnChatPorts {
  storage: KeyValueStorage;
  clock: Pick<Clock, 'now'>;
}

export interface OwnMessages {
  /** The messages as they were when this was opened. */
  stored: ChatMessage[];
  /** Saves the messages. False when page storage refused. */
  save(history: ChatMessage[]): boolean;
  /** Reads what the last save wrote. Nothing when page storage answers something else. */
  readBack(): ChatMessage[] | undefined;
  /** How much page storage holds of them, in characters. */
  length(): number;
}

interface OwnChatStore {
  /** The names of the chat. `queue` also finds the text that the queue lies in. */
  keys: ChatKeys & { turn: string; queue: string };
  messages: OwnMessages;
  /** The names of the chat's marks in page storage. */
  marks: { stopped: string; stuckBudget: string; pendingContinuation: string };
  onSave?(): void;
}

const textsOf = (value: unknown) => (Array.isArray(value) ? value.filter((text) => typeof text === 'string') : []);

/** Makes what of such a chat's host needs no window. `history` is the live list, which gets the stored messages. */
export function ownChatHost(ports: OwnChatPorts, store: OwnChatStore, panel: LiveChat, history: ChatMessage[]) {
  const { storage, clock } = ports;
  const { keys, messages, marks, onSave } = store;
  history.push(...messages.stored);

  const isMarked = () => readStored(storage, marks.stopped) !== null;

  function dropRecoveryCopy(): void {
    const key = checkpointKey(keys.turn);
    const copy = readStored(storage, key);
    const checkpoint = copy === null ? undefined : checkpointIn(storedOf(history), copy);
    if (!checkpoint) return;
    writeStored(storage, key, null);
    if (panel._recoveredCheckpointId === checkpoint._qid) panel._recoveredCheckpointId = null;
  }

  function save(): boolean {
    if (!messages.save(history)) return false;
    dropRecoveryCopy();
    onSave?.();
    return true;
  }

  return {
    keys: () => keys,
    history: () => history,
    storedLength: messages.length,
    save,
    saveProven(proof: ChatProof): boolean {
      const verifyTasks = proof.tasks ? (panel._turnTaskUsers ?? []).map(taskProofOf) : undefined;
      const stored = save() ? messages.readBack() : undefined;
      const proofs = { verifyRk: proof.line, verifyTasks, verifyQueue: proof.messages };
      return stored !== undefined && proofsHold({ id: '', messages: stored }, proofs);
    },
    saveQueue: () =>
      storeQueue(
        storage,
        keys.queue,
        panel.queue.map(({ msg }) => msg),
      ),

    hasStopMark: isMarked,
    setStopMark: (stopped: boolean) => void writeStored(storage, marks.stopped, stopped ? '1' : null),
    // Page storage may have refused it.
    saveStopMark: () => !panel._userStopped || isMarked(),
    state: () => stateOf(panel, troubleOf(history).liveError),
    // Long plans and work that goes on belong to conversations.
    plan: () => undefined,
    setPlan() {},
    setRunningTask() {},
    stuckBudget() {
      const stored = recordOf(parseJson(readStored(storage, marks.stuckBudget))) as Partial<StuckBudget>;
      const { avisos = 0, juicios = 0, dicho = false } = stored;
      return { avisos, juicios, dicho };
    },
    setStuckBudget: (budget: StuckBudget) => void writeStored(storage, marks.stuckBudget, JSON.stringify(budget)),
    pendingContinuation(): PendingContinuation | null {
      const stored = parseJson(readStored(storage, marks.pendingContinuation));
      if (!stored) return null;
      const { acts, dirs } = recordOf(stored);
      return { acts: textsOf(acts), dirs: textsOf(dirs) };
    },
    setPendingContinuation: (next: PendingContinuation | null) =>
      void writeStored(storage, marks.pendingContinuation, next && JSON.stringify({ at: clock.now(), ...next })),
  } satisfies Partial<ChatHost> & { storedLength(): number };
}
