// What a card shows on the board.
import { textOf } from '../../../base/json.ts';
import { priorityClass } from '../../live/priorities.ts';
import type { CardAnswer, KanbanCard } from '../../records.ts';
import { outside } from '../outside.ts';
import { type Chip, chipsOf } from './chips.ts';
import type { Pass } from './pass.ts';
import { type RunMark, runMarkOf } from './run.ts';
import { shownTitle, snippetOf } from './texts.ts';

/** The parts of a card that change between two repaints. */
export interface RunFace {
  mark: RunMark | null;
  /** ▶ is offered. */
  play: boolean;
}

export interface Face extends RunFace {
  priority: string;
  title: string;
  snippet: string;
  chips: Chip[];
  answer: CardAnswer | null;
}

/** ▶ is offered for what nobody works on. A card that the user stopped always has it, for it undoes the stop. */
export const isPlayOffered = (card: KanbanCard, isDone: boolean): boolean =>
  !isDone && (card.paradaPorTi === true || !outside.cards.kbCardWorking(card));

export function runFaceOf(card: KanbanCard, pass: Pass): RunFace {
  const isDone = pass.isDone(card);
  const mark = runMarkOf(card, isDone, outside.cards.kbCardFase(card), outside.clock.now());
  return { mark, play: isPlayOffered(card, isDone) };
}

function answerOf(card: KanbanCard, pass: Pass): CardAnswer | null {
  const { doneAnswer: answer } = card;
  if (!answer || !(pass.isDone(card) || card.column === 'review' || pass.isInReview(card))) return null;
  return /\S/.test(textOf(answer.text)) ? answer : null;
}

export function faceOf(card: KanbanCard, pass: Pass): Face {
  const run = runFaceOf(card, pass);
  return {
    ...run,
    priority: priorityClass(card.priority),
    title: shownTitle(card.title),
    snippet: snippetOf(card),
    chips: chipsOf(card, pass, run.mark),
    answer: answerOf(card, pass),
  };
}
