// A stop is final: nothing starts the chat again by itself until the user acts, now or after a restart.
import { attemptAsync } from '../../../base/answer.ts';
import { randomBase36 } from '../../../base/ids.ts';
import { APP_NAME } from '../../../base/product.ts';
import { DELETED_CARD, GIVEN_CARD, STOPPED_CARD, stoppedBecause } from '../../../chat/endings.ts';
import { renew } from '../../../conversations/live/fresh.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import { noRetries } from '../../../conversations/live/turn.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { lastIsUnanswered } from '../../../conversations/unanswered.ts';
import { AUTO_CHAIN_MAX } from '../../../outcome/ports.ts';
import { esSoloSigue, isVisible } from '../../../outcome/tasks/kinds.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import { hasOpenTask } from '../chat-state.ts';
import type { Parts, Stops } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { isAsideOver } from '../queue/aside.ts';
import { holdBack } from '../queue/order.ts';
import { createRecovery } from './recovery.ts';
import { createResting } from './resting.ts';

const GROUP_LENGTH = 11;

export const CHAIN_ENDED = `⏸ ${APP_NAME} se ha detenido: demasiados turnos automaticos seguidos (escribe algo para seguir)`;

/** Stops the open tasks, as one group. Those that were stopped before keep theirs: "continue" brings back one group. */
export function stopTasks(history: readonly ChatMessage[]): void {
  const _taskStopGroup = randomBase36(GROUP_LENGTH);
  for (const message of history) {
    // A steer that no turn has taken yet is stopped with its task.
    const isOpen = message._taskPending ?? (message._duenos && !message._hidden);
    if (message.role !== 'user' || !isOpen || message._taskStopped) continue;
    Object.assign(message, { _taskStopped: true, _taskStopGroup });
  }
}

/** Keeps what a stopped chat was left with from starting when ▶ on a card lifts the stop of its chat. */
function stopWhatIsLeft(host: ChatHost, { tasks }: Pick<Parts, 'tasks'>): void {
  const history = host.history();
  holdBack(host, { tasks }, true);
  const last = history.findLast(isVisible);
  if (last && lastIsUnanswered(history) && !esSoloSigue(last) && !last._sinLanzar) last._taskPending ??= true;
  stopTasks(history);
}

/** Closes a task whose cards were all stopped, deleted or given to others, where a turn would do it again. */
function createStoppedCards({ board, chats }: Pick<RunnerPorts, 'board' | 'chats'>, { failures, queue, tasks }: Parts) {
  /**
   * Starts the next message once the reply that sent its task back is applied: it has left the queue to a turn that
   * does not come.
   */
  async function drain(host: ChatHost): Promise<void> {
    await attemptAsync(() => chats._convFinalizing.get(host.keys().turn ?? ''));
    await queue.panelDrainOne(host);
  }

  function reasonOf(host: ChatHost): string {
    const history = host.history();
    const lost = history.findLast(({ _retiredCardIds }) => _retiredCardIds?.length)?._retiredCardIds ?? [];
    if ([...tasks.tarjetasDeLoCortado(history), ...lost].some(board.kbBorrada)) return DELETED_CARD;
    return board.cards().some((card) => card.paradaPorTi && host.isAgentOf(card)) ? STOPPED_CARD : GIVEN_CARD;
  }

  /** Ends whatever the chat was waiting for. Its next message may come. */
  function close(host: ChatHost): void {
    const plan = host.plan();
    if (PLAN_LARGO.enMarcha(plan)) host.setPlan(PLAN_LARGO.cierra(plan));
    host.setPendingContinuation(null);
    renew(host.panel, noRetries());
    failures.cierraTurnoConNota(host, {}, stoppedBecause(reasonOf(host)));
    void drain(host);
  }

  return function soloQuedanParadas(host: ChatHost): boolean {
    const { isNote, pideSoloParadas, sueltaTarjetas, taskUsersForTurn } = tasks;
    if (!pideSoloParadas(host)) return false;
    sueltaTarjetas(host);
    if (!taskUsersForTurn(host.history()).every(isNote)) return false;
    if (hasOpenTask(host)) close(host);
    return true;
  };
}

export function createStops(ports: RunnerPorts, parts: Parts): Stops {
  const { newcomers, tasks, web } = parts;
  const { hasLostCheckpoint, recoverExecutionCheckpoint, checkpointRecoveryFailure } = createRecovery(ports);

  const isUserStopped = (host: ChatHost) =>
    Boolean(host.panel._userStopped) || hasLostCheckpoint(host) || host.hasStopMark() || newcomers.holds(host);

  function markUserStopped(host: ChatHost): void {
    host.panel._userStopped = 1;
    stopTasks(host.history());
    host.setStopMark(true);
    // Whatever the user writes next must not push the old plan on.
    const plan = host.plan();
    if (PLAN_LARGO.enMarcha(plan)) host.setPlan(PLAN_LARGO.cierra(plan));
    host.setPendingContinuation(null);
    host.panel._nextTry = null;
    host.showRest();
    void host.save();
  }

  function isRecovered(host: ChatHost): boolean {
    try {
      recoverExecutionCheckpoint(host);
      return true;
    } catch {
      return false;
    }
  }

  function lift(host: ChatHost): void {
    newcomers.takeUp(host);
    host.panel._userStopped = 0;
    host.setStopMark(false);
  }

  return {
    isUserStopped,
    markUserStopped,
    recoverExecutionCheckpoint,
    soloQuedanParadas: createStoppedCards(ports, parts),
    ...createResting(ports, parts),

    async markUserStoppedDurably(host) {
      markUserStopped(host);
      return host.saveStopMark();
    },

    clearUserStopped(host) {
      const recovered = isRecovered(host);
      if (recovered) lift(host);
      else void checkpointRecoveryFailure(host);
      return recovered;
    },

    async clearUserStoppedDurably(host) {
      if (!isRecovered(host)) {
        await checkpointRecoveryFailure(host);
        return false;
      }
      if (!host.keys().turn) return false;
      if (isUserStopped(host)) stopWhatIsLeft(host, { tasks });
      lift(host);
      return host.panel._recoveredCheckpointId ? host.saveProven({}) : host.saveStopMark();
    },

    autoTurnAllowed(host, { counts = true } = {}) {
      if (web.webExecutionBlocked() || tasks.taskWaitOnly(host)) return false;
      if (isUserStopped(host) || isAsideOver(host)) return false;
      if (!counts) return true;
      const chain = (host.panel._autoChain ?? 0) + 1;
      host.panel._autoChain = chain;
      if (chain > AUTO_CHAIN_MAX) host.showStopLine(CHAIN_ENDED);
      return chain <= AUTO_CHAIN_MAX;
    },
  };
}
