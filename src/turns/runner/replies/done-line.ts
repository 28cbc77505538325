// The lines below a reply: what its turn has done, and what goes on after it.
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { tieToLine } from '../../../outcome/line-save.ts';
import { LINEA_SIN_CERRAR, toldAsFailed } from '../../../outcome/line-text.ts';
import { detectRunningTask, endRunningTask, runTaskText } from '../../../outcome/running-task.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { isHonest, type JudgedReply } from './reply.ts';
import { unseenFailures } from './unseen.ts';

export function createDoneLine({ board, clock }: RunnerPorts, { outcome }: Pick<Parts, 'outcome'>) {
  /** Ties the cards that wait for the user to the line of the chat. They show it once that is on disk. */
  function tieToCards({ completion, text }: JudgedReply, line: string): void {
    const parked = board
      .cards()
      .filter(({ id }) => completion.states.some(({ card }) => card.id === id) && board.kbAparcadaId(id));
    for (const card of parked) {
      const { text: before, exec } = card.doneAnswer ?? {};
      const isOfThisRun = (exec ?? null) === (card.executionId ?? null);
      tieToLine(card, (isOfThisRun && before) || text, line, clock.now());
    }
    if (parked.length > 0) board.save();
  }

  /** Notes below the reply that work goes on after it, until its agent is sent on. */
  function noteRunningTask(host: ChatHost, message: ChatMessage, isParked: boolean): void {
    const { convId } = host.panel;
    // What goes on is kept with its conversation, and the manager's chat is none.
    if (!convId) return;
    endRunningTask(host);
    const state = isParked ? undefined : detectRunningTask(host);
    if (state === undefined) return;
    host.setRunningTask(state);
    message.runTask = runTaskText({ state, at: clock.now() }, clock.now());
    // From then on the turn that starts tells of it, if one does.
    clock.after(PLAN_LARGO.esperaMs(host.plan()), () => {
      if (message.runTask && host.panel.convId === convId) endRunningTask(host);
    });
  }

  /** Puts the lines below a reply. Answers the key of the done line, if there is one now. */
  return function addLines(reply: JudgedReply, message: ChatMessage, isParked: boolean): string | undefined {
    const { host, answer, actions, completion, lineKey, repeats, summary } = reply;
    const isUnfinished = PLAN_LARGO.enMarcha(host.plan()) || !completion.complete;
    actions.push(...unseenFailures(reply), ...repeats, ...toldAsFailed(answer.notDone));
    const line = outcome.commitActions(host, message, {
      key: lineKey,
      actions,
      summary: isParked ? LINEA_SIN_CERRAR : summary,
      mayDerive: isHonest(reply) && !isUnfinished,
      isRecord: isUnfinished && !isParked,
    });
    if (isParked && line) tieToCards(reply, line);
    noteRunningTask(host, message, isParked);
    host.drawLines(message);
    return line;
  };
}
