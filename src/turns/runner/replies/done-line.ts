// The lines below a reply: what its turn has done, and what goes on after it.
import { _trimWords, phrase, WORD_END } from '../../../base/prose.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { tieToLine } from '../../../outcome/line-save.ts';
import { LINEA_SIN_CERRAR, toldAsFailed } from '../../../outcome/line-text.ts';
import { detectRunningTask, nextRunningTask, runTaskText } from '../../../outcome/running-task.ts';
import { PLAN_LARGO } from '../../../plans/index.ts';
import type { Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { isHonest, type JudgedReply } from './reply.ts';
import { unseenFailures } from './unseen.ts';

const SAYS_DONE = phrase(`^\\s*(?:TERMINADO|DONE)${WORD_END}`);
const RUNNING_STATE_WORDS = 14;

export function createDoneLine({ board, clock }: RunnerPorts, parts: Parts) {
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

  function noteRunningTask(reply: JudgedReply, message: ChatMessage, hasLine: boolean, isParked: boolean): void {
    const { host, text, summary } = reply;
    // What goes on is kept with its conversation, and the manager's chat is none.
    if (!host.panel.convId) return;
    const goesOn = !isParked && !SAYS_DONE.test(text) && detectRunningTask(text);
    if (goesOn) {
      const state = summary || _trimWords(text, RUNNING_STATE_WORDS);
      host.setRunningTask(state);
      message.runTask = runTaskText(nextRunningTask(undefined, state, clock.now()), clock.now());
    } else if (hasLine || SAYS_DONE.test(text)) {
      host.setRunningTask(null);
    }
  }

  /** Puts the lines below a reply. Answers the key of the done line, if there is one now. */
  return function addLines(reply: JudgedReply, message: ChatMessage, isParked: boolean): string | undefined {
    const { host, answer, actions, completion, lineKey, repeats, summary } = reply;
    const isUnfinished = PLAN_LARGO.enMarcha(host.plan()) || !completion.complete;
    actions.push(...unseenFailures(reply), ...repeats, ...toldAsFailed(answer.notDone));
    const line = parts.outcome.commitActions(host, message, {
      key: lineKey,
      actions,
      summary: isParked ? LINEA_SIN_CERRAR : summary,
      mayDerive: isHonest(reply) && !isUnfinished,
      isRecord: isUnfinished && !isParked,
    });
    if (isParked && line) tieToCards(reply, line);
    noteRunningTask(reply, message, line !== undefined, isParked);
    host.drawLines(message);
    return line;
  };
}
