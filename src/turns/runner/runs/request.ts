// From the start of a turn to its answer.
import { ESFUERZO_FIJO } from '../../../accounts/effort-levels.ts';
import { attemptAsync, messageOf } from '../../../base/answer.ts';
import { pause, within } from '../../../base/clock.ts';
import { STOPPED_BY_USER } from '../../../chat/endings.ts';
import { retiraNotasDeRevision } from '../../../outcome/tasks/retired-notes.ts';
import { canonicalProductText } from '../../../ui/product-text.ts';
import { FOLDER_GONE } from '../../folder-gone.ts';
import type { FailedTurn, RanTurn, TurnAnswer, TurnRequest } from '../../records.ts';
import { waits } from '../../waits.ts';
import { isVeryLong } from '../chat-state.ts';
import type { Parts } from '../parts.ts';
import type { OwnersWords, RunnerPorts } from '../ports.ts';
import { saveTasks } from '../queue/leaving.ts';
import { renewTurn } from '../watches/jumps.ts';
import { hasPanel, type Run } from './run.ts';

/**
 * Stands last in the rules of a turn that a restart cut. By its first sentence the engine knows that it may go on in
 * the agent's session.
 */
const REPEATS_CUT_TURN =
  '[AVISO DEL SISTEMA: el motor de agentes se reinició a mitad de este turno. Sigue donde se quedó, sin repetir lo ' +
  'que ya está hecho.]';

const TASKS_UNSAVED = 'Task ownership could not be saved before execution.';
const OWNERS_PROMPT =
  '[WORKSPACE PROMPT OF THE ORIGINAL OWNER — this shared agent always follows it; any local workspace prompt does ' +
  'NOT apply here]';

/** What a turn ends with that was stopped before it was sent. */
export const stoppedBefore = (abortReason = STOPPED_BY_USER): RanTurn => ({
  ok: true,
  aborted: true,
  abortReason,
  text: '',
  tokens: 0,
  trabajadoMs: 0,
  actions: [],
});

/** What a turn ends with whose request broke off on this side. */
export const brokenOff = (failure: unknown): FailedTurn => ({
  ok: false,
  error: messageOf(failure) || 'request failed',
});

export function createRequests(ports: RunnerPorts, { leftTurns, outcome, stops }: Parts) {
  const { api, clock, chats, models } = ports;

  /** Takes the words of the user who shared the chat. The reply is held to their rules too. */
  async function takeOwners(run: Run): Promise<OwnersWords | null> {
    const { panel } = run.host;
    // Only a turn that he begins himself can wait for him.
    const mayAsk = () => !panel._autoTurnRun && hasPanel(run) && !stops.isUserStopped(run.host);
    panel._asksUser = true;
    const owners = await ports.ownersWords(run.chatKey, mayAsk);
    if (!hasPanel(run)) return owners;
    renewTurn(panel, clock.now());
    Object.assign(panel, { _asksUser: false, _ownerRules: owners?.rules });
    return owners;
  }

  /** The application's words around the conversation. Those that stand last never wait for the others. */
  async function contextOf(run: Run): Promise<Pick<TurnRequest, 'ctx' | 'ctxTail'>> {
    const { host, left } = run;
    const owners = await takeOwners(run);
    const tail = ports.rules.tail(owners?.rules) + outcome.completionReportContext(host);
    const asked = attemptAsync(() => host.context());
    const ctx = (await within(clock, waits.context, asked, '')) ?? '';
    return {
      ctx: canonicalProductText(owners?.prompt ? `${ctx}\n\n${OWNERS_PROMPT}\n${owners.prompt}` : ctx),
      ctxTail: canonicalProductText(left ? `${tail}\n\n${REPEATS_CUT_TURN}` : tail),
    };
  }

  /** Saves what the turn works on, before its agent acts. */
  async function store({ host }: Run): Promise<void> {
    const { _turnTaskUsers: tasks = [] } = host.panel;
    if (tasks.length === 0) await host.save();
    else if (!(await saveTasks(host, tasks))) throw new Error(TASKS_UNSAVED);
  }

  /** Sends the turn to the engine, and waits for its answer. Null for one that lost its panel before. */
  async function ask(run: Run, context: Pick<TurnRequest, 'ctx' | 'ctxTail'>): Promise<TurnAnswer | null> {
    const { host, reqId, chatKey, t0, modelPinned } = run;
    const { panel } = host;
    // The last wait: a folder may get another name at any time, and only the page can follow it.
    const hasFolder = await chats.hasRunFolder(host);
    if (!hasPanel(run)) return null;
    // The engine forgets the stop of a card sooner than the user may answer a question.
    if (panel._corteDeTarjetaReq === reqId) return stoppedBefore(panel._cardStopReason);
    if (stops.isUserStopped(host)) return stoppedBefore();
    if (!hasFolder) return { ok: false, error: FOLDER_GONE, needsUser: true };
    if (!run.model) panel._turnModel = models.appModel();
    panel._sentAt = clock.now();
    leftTurns.replaced(chatKey);
    const cwd = host.folder();
    const answer = await ports.requestTurn({
      ...context,
      messages: retiraNotasDeRevision(host.history()),
      tasks: panel._turnTaskUsers?.flatMap(({ _taskExecution }) => _taskExecution ?? []),
      reqId,
      cwd,
      mode: host.mode,
      model: panel._turnModel,
      convId: chatKey ?? `panel:${reqId}`,
      isShared: ports.isShared(chatKey),
      effort: ESFUERZO_FIJO,
      t0,
      modelPinned,
    });
    // It got its new name after all, before the agent had begun.
    const isLost = !answer.ok && answer.error === FOLDER_GONE && answer.safeToReplay && hasPanel(run);
    return isLost && (await chats.hasRunFolder(host)) && host.folder() !== cwd ? ask(run, context) : answer;
  }

  return {
    /**
     * Saves the turn's task, gathers what its agent is told, and asks the engine. Null when the panel was lost before.
     */
    async send(run: Run): Promise<TurnAnswer | null> {
      const { host } = run;
      const [, context] = await Promise.all([
        // At once, so that the store writes the new message and its task together. It takes longer than all the rest.
        isVeryLong(host.history()) ? pause(clock, 0).then(() => store(run)) : store(run),
        contextOf(run),
        // Right after the start, the application's model may still belong to a house that nobody is signed in to.
        run.model ? undefined : models.appModelSettled(),
      ]);
      return ask(run, context);
    },

    /** Waits for the answer of a turn that the engine already has; null when it knows nothing of it. */
    async receive(run: Run): Promise<TurnAnswer | null> {
      await takeOwners(run);
      run.host.panel._sentAt = clock.now();
      return api.turnAnswer(run.reqId);
    },
  };
}
