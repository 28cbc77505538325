// The manager's chat: its messages, its queue and its marks lie in page storage, and answer without waiting.
import { attempt } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';
import { parseJson, recordOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatHost, ChatKeys, PendingContinuation, StuckBudget } from '../../conversations/live/host.ts';
import { proofsHold } from '../../conversations/proof-check.ts';
import { stateOf, troubleOf } from '../../conversations/record/derive.ts';
import { openOwnHistory } from '../../conversations/record/own-history.ts';
import { checkpointIn, checkpointKey, storedOf, taskProofOf } from '../../conversations/record/sent.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { paraZuv } from '../../turns/runner/para-zuv.ts';

/** It has other names than an agent's chat, which goes by its conversation id. */
export const MANAGER_KEYS = {
  turn: '__zuv_manager__',
  doneLine: 'zuv',
  repairs: 'zuv',
  queue: '__zuv__',
} satisfies ChatKeys;

interface StoragePorts {
  storage: KeyValueStorage;
  clock: Pick<Clock, 'now'>;
  /** The chat was written: cards that wait for its done line look again. */
  kbTrasEscribir?(chatKey: string): void;
  whenIdle?(run: () => void): void;
}

const textsOf = (value: unknown) => (Array.isArray(value) ? value.filter((text) => typeof text === 'string') : []);

/**
 * What of its host needs no window. `history` is the live list: it gets the stored messages, and whoever adds one writes
 * there.
 */
export function storedManagerChat(ports: StoragePorts, panel: LiveChat, history: ChatMessage[]) {
  const { storage, clock, kbTrasEscribir, whenIdle } = ports;
  const messages = openOwnHistory(storage, 'zuvHistory', whenIdle);
  history.push(...messages.stored);

  const write = (key: string, value: unknown) =>
    writeStored(storage, key, value === null ? null : JSON.stringify(value));

  const isMarked = () => readStored(storage, 'zuvUserStopped') !== null;

  function dropRecoveryCopy(): void {
    const key = checkpointKey(MANAGER_KEYS.turn);
    const copy = readStored(storage, key);
    const checkpoint = copy === null ? undefined : checkpointIn(storedOf(history), copy);
    if (!checkpoint) return;
    writeStored(storage, key, null);
    if (panel._recoveredCheckpointId === checkpoint._qid) panel._recoveredCheckpointId = null;
  }

  function save(): boolean {
    if (!messages.save(history)) return false;
    dropRecoveryCopy();
    attempt(() => kbTrasEscribir?.(MANAGER_KEYS.doneLine));
    return true;
  }

  return {
    keys: () => MANAGER_KEYS,
    history: () => history,
    save,
    saveProven(proof) {
      const verifyTasks = proof.tasks ? (panel._turnTaskUsers ?? []).map(taskProofOf) : undefined;
      const stored = save() ? messages.readBack() : undefined;
      const proofs = { verifyRk: proof.line, verifyTasks, verifyQueue: proof.messages };
      return stored !== undefined && proofsHold({ id: '', messages: stored }, proofs);
    },
    saveQueue: () =>
      write(
        'zuvQueue',
        panel.queue.map(({ msg }) => msg),
      ),
    saveModel: () => void writeStored(storage, 'zuvModel', panel.model),

    hasStopMark: isMarked,
    setStopMark: (stopped) => void writeStored(storage, 'zuvUserStopped', stopped ? '1' : null),
    // Page storage may have refused it.
    saveStopMark: () => !panel._userStopped || isMarked(),
    state: () => stateOf(panel, troubleOf(history).liveError),
    // Long plans belong to conversations.
    plan: () => undefined,
    setPlan() {},
    setRunningTask() {},
    stuckBudget() {
      const { avisos, juicios, dicho } = recordOf(
        parseJson(readStored(storage, 'zuvStuckBudget')),
      ) as Partial<StuckBudget>;
      return { avisos: avisos ?? 0, juicios: juicios ?? 0, dicho: dicho ?? false };
    },
    setStuckBudget: (budget) => void write('zuvStuckBudget', budget),
    pendingContinuation() {
      const stored = parseJson(readStored(storage, 'zuvPendingContinue'));
      if (!stored) return null;
      const { acts, dirs } = recordOf(stored);
      return { acts: textsOf(acts), dirs: textsOf(dirs) };
    },
    setPendingContinuation: (next: PendingContinuation | null) =>
      void write('zuvPendingContinue', next && { at: clock.now(), ...next }),
    word: paraZuv,
  } satisfies Partial<ChatHost>;
}
