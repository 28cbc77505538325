import type { Neighbours } from '../../conversations/page/index.ts';
import { claimsOf } from '../../outcome/counting/claims.ts';
import { dropWaits, isOfAnotherRun } from '../../outcome/tasks/holds.ts';
import { esSoloSigue } from '../../outcome/tasks/kinds.ts';
import { createCardBoard } from '../lifecycle/card-board.ts';
import { type Claims, createClaims } from '../lifecycle/claims.ts';
import type { LifecyclePorts } from '../lifecycle/ports.ts';
import { createStartSweep } from '../lifecycle/start-sweep.ts';
import { kb } from '../live/general.ts';
import { kbSeguirCaret } from './content/caret.ts';
import { kbLines } from './content/lines.ts';
import { kbText } from './content/text.ts';
import { kbEmbedEl } from './embeds/embed.ts';
import { refreshKbAgentPills } from './embeds/repaint.ts';
import { kbSnapOf } from './embeds/source.ts';
import { parseKbTaskText } from './embeds/task-text.ts';
import { answerLines, outside, session } from './outside.ts';
import { repaintIfShown } from './view/paint.ts';

/** The board, as the features around it know it. This and the next are filled by `start`. */
export const boardView = {} as Neighbours['board'];

export const cardClaims = {} as Claims;

/** Puts the cards that an earlier start gave up into "Para revisar". It is there once `start` has run. */
export let startSweep: () => void;

export function fillBoardView(): void {
  const { clock, tasks } = outside;
  const { live, saveKanban } = session;
  const ports: LifecyclePorts = {
    live,
    clock,
    tasks: {
      ...tasks,
      esSoloSigue,
      isOfAnotherRun,
      endWait: (task, cardId) => dropWaits(task, [cardId]),
      doneIds: (reply) => claimsOf(reply).doneIds,
    },
    save: saveKanban,
    repaint: repaintIfShown,
  };
  const cardBoard = createCardBoard(ports, { kbText, kbLines, kbSnapOf, parseKbTaskText, refreshKbAgentPills });
  Object.assign(cardClaims, createClaims(ports));
  startSweep = createStartSweep(ports);
  const { kbTrasEscribir, kbCuraTarjetasPendientes, pendingLineCheck } = answerLines;
  Object.assign(boardView, cardBoard, {
    activeCards: () => Object.values(kb(live.KB).cards),
    kbSeguirCaret,
    kbEmbedEl,
    kbTrasEscribir,
    kbCuraTarjetasPendientes: () => void kbCuraTarjetasPendientes(),
    pendingLineCheck,
  } satisfies Partial<Neighbours['board']>);
}
