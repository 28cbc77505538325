// The manager's chat: its messages, its queue and its marks lie in page storage, and answer without waiting.
import { parseJson, recordOf, recordsOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { LiveChat } from '../../conversations/live/chat.ts';
import type { ChatHost, PendingContinuation, StuckBudget } from '../../conversations/live/host.ts';
import { proofsHold } from '../../conversations/proof-check.ts';
import { stateOf, troubleOf } from '../../conversations/record/derive.ts';
import { checkpointIn, checkpointKey, taskProofOf, withoutSystemNotes } from '../../conversations/record/sent.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import { MANAGER_KEYS } from './names.ts';

/** What of a host lies in page storage. The rest is the window's. */
export type StoredChat = Pick<
  ChatHost,
  | 'keys'
  | 'history'
  | 'save'
  | 'saveProven'
  | 'saveQueue'
  | 'saveModel'
  | 'hasStopMark'
  | 'setStopMark'
  | 'saveStopMark'
  | 'state'
  | 'plan'
  | 'setPlan'
  | 'stuckBudget'
  | 'setStuckBudget'
  | 'setRunningTask'
  | 'pendingContinuation'
  | 'setPendingContinuation'
  | 'word'
>;

const withoutRetryMark = ({ _retried, ...stored }: ChatMessage): ChatMessage => stored;

const textsOf = (value: unknown) => (Array.isArray(value) ? value.filter((text) => typeof text === 'string') : []);

/** `history` is the live list: whoever adds a message writes there. */
export function storedManagerChat(storage: KeyValueStorage, panel: LiveChat, history: ChatMessage[]): StoredChat {
  const write = (key: string, value: unknown) =>
    writeStored(storage, key, value === null ? null : JSON.stringify(value));

  function dropRecoveryCopy(stored: readonly ChatMessage[]): void {
    const key = checkpointKey(MANAGER_KEYS.turn ?? '');
    const checkpoint = checkpointIn(stored, readStored(storage, key));
    if (!checkpoint) return;
    writeStored(storage, key, null);
    if (panel._recoveredCheckpointId === checkpoint._qid) panel._recoveredCheckpointId = null;
  }

  function save(): boolean {
    const stored = withoutSystemNotes(history).map(withoutRetryMark);
    const isStored = write('zuvHistory', stored);
    if (isStored) dropRecoveryCopy(stored);
    return isStored;
  }

  return {
    keys: () => MANAGER_KEYS,
    history: () => history,
    save,
    saveProven({ line, tasks, messages }) {
      const verifyTasks = tasks ? (panel._turnTaskUsers ?? []).map(taskProofOf) : undefined;
      if (!save()) return false;
      const stored = recordsOf(parseJson(readStored(storage, 'zuvHistory'))) as unknown as ChatMessage[];
      return proofsHold({ id: '', messages: stored }, { verifyRk: line, verifyTasks, verifyQueue: messages });
    },
    saveQueue: () =>
      write(
        'zuvQueue',
        panel.queue.map(({ msg }) => msg),
      ),
    saveModel: () => void writeStored(storage, 'zuvModel', panel.model),

    hasStopMark: () => readStored(storage, 'zuvUserStopped') !== null,
    setStopMark: (stopped) => void writeStored(storage, 'zuvUserStopped', stopped ? '1' : null),
    saveStopMark: () => true,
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
      void write('zuvPendingContinue', next && { at: Date.now(), ...next }),
    word: (note) =>
      note
        .replace(/pulsa ▶/g, 'reenvía tu mensaje')
        .replace(/Pulsa ▶/g, 'Reenvía tu mensaje')
        .replace(/press ▶/g, 'resend your message')
        .replace(/Press ▶/g, 'Resend your message'),
  };
}
