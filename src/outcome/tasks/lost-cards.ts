// Tells an agent which of the cards that it left unfinished are no longer its work. It still knows them, and could take
// the user's next word for them.
import type { CardBoard } from '../../board/card-board.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { ChatMessage } from '../../conversations/records.ts';
import type { CardChanges } from './card-changes.ts';
import type { TaskCards } from './cards.ts';
import { isGivenAway } from './holds.ts';
import { drives, esSoloSigue } from './kinds.ts';
import { sinceFinished } from './unfinished.ts';
import { isOnlyYes } from './yes.ts';

/** The card's id stands in no brackets there: with them the note would pass for the newest words of one that comes back. */
const note = (content: string): ChatMessage => ({ role: 'user', _hidden: true, _aviso: true, content: `[${content}]` });

export const deletedCard = (id: string) =>
  note(
    `The user has deleted the board card “${id}”. Do no more work on it, unless he brings it back and starts it with ▶.`,
  );
const closedCard = (id: string) => note(`The board card “${id}” is closed, so the next message is not for it.`);
const givenCard = (id: string) =>
  note(`Another agent has the board card “${id}” now, so the next message is not for it.`);

const isLeft = ({ _taskPending, _taskRetired, _taskWaitingUser }: ChatMessage) =>
  Boolean(_taskPending || _taskRetired) && !_taskWaitingUser;

/** Puts what the agent has not been told yet in front of the user's new word. */
export function tellLostCards(
  host: ChatHost,
  board: CardBoard,
  { taskCardIds }: Pick<TaskCards, 'taskCardIds'>,
  { cardOf }: Pick<CardChanges, 'cardOf'>,
): void {
  const history = host.history();
  const word = history.findLast(drives);
  if (!word || word._hidden || word.kbCard || !history.some(isLeft)) return;

  // With any other words the user says what he wants.
  const isMere = esSoloSigue(word) || (isOnlyYes(word) && !word._respondeA);

  function noteFor(task: ChatMessage, cardId: string): ChatMessage[] {
    const card = cardOf(cardId);
    if (!card) return board.kbBorrada(cardId) ? [deletedCard(cardId)] : [];
    if (!isMere) return [];
    if (isGivenAway(task, card, host)) return [givenCard(cardId)];
    return board.kbEnHechos(card) ? [closedCard(cardId)] : [];
  }

  /** A card that is lost again, after another run, is told of again. */
  const isNew = (task: ChatMessage, { content }: ChatMessage) =>
    !history.slice(history.indexOf(task)).some((message) => message.content === content);

  for (const task of sinceFinished(word, history).filter(isLeft)) {
    const cardIds = new Set([...taskCardIds([task], true, true), ...(task._retiredCardIds ?? [])]);
    const notes = [...cardIds].flatMap((id) => noteFor(task, id)).filter((one) => isNew(task, one));
    if (notes.length > 0) history.splice(history.indexOf(word), 0, ...notes);
  }
}
