// A bare "continue" goes through the unfinished tasks, each in a turn of its own. Each task that it starts keeps its
// key, so a restart launches none of them twice.
import type { Clock } from '../../base/clock.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { TaskCards } from './cards.ts';
import { claveSigue, esSoloSigue, isVisible, taskKey } from './kinds.ts';
import type { Selection } from './selection.ts';

const NEXT_TASK = 'Sigue con la siguiente tarea pendiente.';

type History = readonly ChatMessage[];

export function createContinueChain(clock: Clock, { taskCardIds }: TaskCards, { taskUsersForTurn }: Selection) {
  // With A already taken under key "go" and B and C pending, this gives B. Once B carries the key
  // as well, it gives C, so the marks on the tasks are the only record of progress.
  function sigueSiguienteTarea(history: History): ChatMessage | undefined {
    const last = history.findLast(isVisible);
    if (!last || !esSoloSigue(last)) return undefined;
    const key = claveSigue(last);
    // A "continue" whose key is on no task has started nothing, so there is no chain to go on
    // with.
    if (!history.some(({ _sigueDe }) => _sigueDe === key)) return undefined;
    return taskUsersForTurn(history, true).find(
      (task) => task._taskPending && !task._taskWaitingUser && task._sigueDe !== key,
    );
  }

  return {
    sigueSiguienteTarea,

    sigueTieneMas(history: History, owners: History = []): boolean {
      // Owners are compared as objects, so they must come from this same history and not be
      // copies.
      const next = sigueSiguienteTarea(history);
      return next !== undefined && !owners.includes(next);
    },

    sigueSiguiente(history: History): ChatMessage {
      const last = history.findLast(isVisible);
      const next = sigueSiguienteTarea(history);
      // Waiting cards count here too. An empty list is left off the note, because
      // tarjetasDeLoCortado would take it as the final answer.
      const cardIds = next ? taskCardIds([next], true) : [];
      return {
        role: 'user',
        content: NEXT_TASK,
        _hidden: true,
        _redrive: true,
        ts: clock.now(),
        _sigueNota: claveSigue(last ?? {}),
        _sigueTarea: (next && taskKey(next)) ?? null,
        ...(cardIds.length > 0 && { _paraTarjetas: cardIds }),
      };
    },
  };
}
