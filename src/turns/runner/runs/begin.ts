// The first stretch of a turn. Nothing in it waits: whoever starts a turn finds its request in the panel right after.
import { attempt } from '../../../base/answer.ts';
import { randomBase36 } from '../../../base/ids.ts';
import { textOf } from '../../../base/json.ts';
import type { LiveChat } from '../../../conversations/live/chat.ts';
import { renew } from '../../../conversations/live/fresh.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { originOf } from '../../../outcome/counting/asked-units.ts';
import { captureTurnOwnership } from '../../../outcome/ownership.ts';
import { isVisible } from '../../../outcome/tasks/kinds.ts';
import { taskText } from '../../../outcome/wait-answers.ts';
import type { LeftTurn } from '../../records.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { tellEdits } from '../queue/correction.ts';
import { bindCards } from './cards.ts';
import { planAfterTask } from './long-plan.ts';
import type { Run } from './run.ts';

/** How long an Enter counts as the start of its turn. An older one belongs to a message that has waited. */
const ENTER_COUNTS = 60_000;

/** Gives a task all its tries anew, unless this turn is itself one of them. */
function renewTries(panel: LiveChat, isAutomatic: boolean): void {
  if (!isAutomatic && !panel._relevoCuenta)
    Object.assign(panel, { _cuentasProbadas: 0, _cuentasSinSesion: null, _tokenMsgShown: false });
  if (!panel._apiRetrying) Object.assign(panel, { _apiRetries: 0, _apiMsgShown: false });
  renew(panel, { _apiRetryTimer: null, _corteTimer: null, _nextTry: null });
  Object.assign(panel, { _relevoCuenta: false, _apiRetrying: false });
}

export function createBeginning(ports: RunnerPorts, { newcomers, stops, tasks }: Parts) {
  const { clock, chats, models, board } = ports;

  function bindTaskCards(host: ChatHost, cardIds: string[], reqId: string, isAutomatic: boolean): void {
    const working = chats.all().filter(({ panel }) => panel.busy);
    const liveReqIds = new Set(working.map(({ panel }) => panel.reqId));
    const tasks = host.panel._turnTaskUsers ?? [];
    bindCards(board, { host, reqId, isAutomatic, tasks, cardIds, liveReqIds });
  }

  /** Drops the chat's long plan when it counted an earlier execution of one of these cards. */
  function dropReplayedPlan(host: ChatHost, cardIds: string[]): void {
    const { cardId, executionId } = host.plan() ?? {};
    const card = board.cards().find(({ id }) => id === cardId);
    if (!card || !cardIds.includes(card.id)) return;
    if ((executionId ?? null) !== (card.executionId ?? null)) host.setPlan(undefined);
  }

  function openLongPlan(host: ChatHost, isNudged: boolean): void {
    const last = host.history().findLast(isVisible);
    const text = taskText(last);
    const card = board.parseKbTaskText(text);
    const executionId = card && host.panel._turnTaskCards?.get(card.id)?.executionId;
    const plan = host.plan();
    const isOfPlan = (task: ChatMessage) => task !== last && originOf(taskText(task)) === plan?.origen;
    const goesOn = host.panel._turnTaskUsers?.some(isOfPlan);
    const next = planAfterTask(plan, { text, card, executionId, goesOn, isNudged });
    if (next === plan) return;
    host.setPlan(next);
    void host.save();
  }

  function takeEnterTime(panel: LiveChat): number {
    const now = clock.now();
    const entered = panel._t0 ?? 0;
    panel._t0 = 0;
    return entered > 0 && now - entered < ENTER_COUNTS ? entered : now;
  }

  /** Takes what was done before as accepted by a new task. One that had waited in the queue was given earlier. */
  function acceptEarlierLines(host: ChatHost): void {
    const task = host.history().findLast(isVisible);
    if (!host.panel._autoTurnRun && !task?._deCola) host.acceptEarlierLines();
  }

  return function begin(host: ChatHost, isAutomatic: boolean, left?: LeftTurn): Run {
    const { panel } = host;
    newcomers.beginChat(host);
    const last = host.history().findLast(({ _shared }) => !_shared);
    const isNudged = Boolean(left) || (last?.role === 'user' && Boolean(last._hidden || last._system));
    renewTries(panel, isAutomatic);
    const reqId = left?.reqId ?? randomBase36(11);
    Object.assign(panel, {
      reqId,
      _autoTurnRun: isAutomatic,
      _sentAt: 0,
      _turnStartedAt: clock.now(),
      _trabajadoMs: 0,
      _stoppedUnfinished: false,
      _lastStatus: undefined,
    });
    if (!isAutomatic) {
      panel._sentBack = null;
      stops.clearUserStopped(host);
    }

    tasks.freezeTurnTasks(host);
    // The agent of a turn that is taken up has its request already.
    if (!left) tellEdits(board, host);
    const cardIds = tasks.taskCardIds(panel._turnTaskUsers ?? []);
    newcomers.beginCards(cardIds);
    attempt(() => bindTaskCards(host, cardIds, reqId, isAutomatic));
    attempt(() => dropReplayedPlan(host, cardIds));
    const { turn: chatKey } = host.keys();
    const generation = (panel._turnGen ?? 0) + 1;
    panel._turnGen = generation;
    const owns = captureTurnOwnership(host, stops);
    attempt(() => openLongPlan(host, isNudged));

    const t0 = takeEnterTime(panel);
    const ownModel = host.takeModel();
    const model = left?.model ?? ownModel;
    Object.assign(panel, { _turnModel: model ?? models.appModel(), _turnModelsSeen: [], _lastModels: null });
    // From here on the chat is busy, and only a turn that goes on frees it, whatever the window fails at.
    attempt(() => host.setBusy(true));
    attempt(() => acceptEarlierLines(host));
    attempt(() => host.showStatus(reqId, left ? undefined : textOf(last?.content)));
    const modelPinned = Boolean(ownModel);
    return { host, reqId, chatKey, generation, owns, actions: [], afterwards: [], t0, model, modelPinned, left };
  };
}
