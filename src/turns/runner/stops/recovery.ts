// What a turn may have done, when its chat could not be saved: page storage keeps it until the user takes the chat up
// again. A copy that cannot be put back keeps the chat stopped.
import { isRecord, parseJson } from '../../../base/json.ts';
import { readStored, writeStored } from '../../../base/storage.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { checkpointKey } from '../../../conversations/record/sent.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import type { RunnerPorts } from '../ports.ts';

const DAMAGED =
  '⚠ El registro de ejecución guardado está dañado. Los resultados anteriores son desconocidos; comprueba el trabajo ' +
  'antes de repetir cualquier acción.';
const UNKNOWN_ACTIONS = 'Prior execution outcomes are unknown; verify before replay';
const FAILED = '⚠ No se pudo recuperar el registro de ejecución del almacenamiento. El turno sigue detenido.';
const NOT_SAVED = 'Execution checkpoint recovery could not be saved.';

function isCheckpoint(value: unknown): value is ChatMessage & { _qid: string } {
  return (
    isRecord(value) &&
    Boolean(value._qid) &&
    value.role === 'assistant' &&
    value.safeToReplay === false &&
    typeof value.content === 'string'
  );
}

/** Whether a message is the one in this text. The mark of a retry is never stored. */
const isStoredAs = (message: ChatMessage | undefined, text: string) =>
  JSON.stringify({ ...message, _retried: undefined }) === text;

export function createRecovery({ clock, storage }: RunnerPorts) {
  const keyOf = (host: ChatHost) => checkpointKey(host.keys().turn ?? '');

  function isRestored(host: ChatHost, copy: string): boolean {
    const checkpoint = parseJson(copy);
    if (!isRecord(checkpoint) || host.panel._recoveredCheckpointId !== checkpoint._qid) return false;
    return host.history().some((message) => message._qid === checkpoint._qid && isStoredAs(message, copy));
  }

  /**
   * Puts a warning in the place of a damaged copy, before anything else, so that another crash does not take the doubt
   * away.
   */
  function replaceDamaged(host: ChatHost): ChatMessage {
    const warning: ChatMessage = {
      role: 'assistant',
      _qid: `checkpoint-recovery:${crypto.randomUUID()}`,
      _unsafe: true,
      safeToReplay: false,
      ts: clock.now(),
      content: DAMAGED,
      toolActions: [UNKNOWN_ACTIONS],
    };
    const copy = JSON.stringify(warning);
    writeStored(storage, keyOf(host), copy);
    if (readStored(storage, keyOf(host)) !== copy) throw new Error(NOT_SAVED);
    return warning;
  }

  return {
    /** Whether a copy is not back in the history yet. It holds the chat until then. */
    hasLostCheckpoint(host: ChatHost): boolean {
      const copy = readStored(storage, keyOf(host));
      return copy !== null && !isRestored(host, copy);
    },

    /** Puts the copy back into the history. Whichever save proves it there then drops the copy. */
    recoverExecutionCheckpoint(host: ChatHost): void {
      const copy = readStored(storage, keyOf(host));
      if (copy === null) return;
      const stored = parseJson(copy);
      const checkpoint = isCheckpoint(stored) ? stored : replaceDamaged(host);
      const history = host.history();
      const at = history.findIndex(({ _qid }) => _qid === checkpoint._qid);
      if (at < 0) {
        history.push(checkpoint);
        host.draw(checkpoint);
      } else if (!isStoredAs(history[at], copy)) {
        history[at] = checkpoint;
      }
      host.panel._recoveredCheckpointId = checkpoint._qid;
    },

    /** Stops the chat and says why, with one note, however often it fails. True once that is on disk. */
    checkpointRecoveryFailure(host: ChatHost): boolean | Promise<boolean> {
      const history = host.history();
      host.panel._userStopped = 1;
      host.setStopMark(true);
      let note = history.findLast(({ _checkpointRecoveryFailure }) => _checkpointRecoveryFailure);
      if (!note) {
        note = {
          role: 'assistant',
          _qid: `checkpoint-recovery-failure:${crypto.randomUUID()}`,
          _checkpointRecoveryFailure: true,
          _unsafe: true,
          safeToReplay: false,
          content: FAILED,
          ts: clock.now(),
        };
        history.push(note);
        host.draw(note);
      }
      return host.saveProven({ messages: [note] });
    },
  };
}
