// A card's task may wait for hours, and its user edits the card meanwhile.
import type { CardBoard } from '../../../board/card-board.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { cardFinder } from '../../../outcome/tasks/cards.ts';
import { snapshotSentWith } from '../../../outcome/tasks/holds.ts';

const edited = (id: string) =>
  `The user has edited the board card [${id}] since the next message was written. Its title and description are now as ` +
  'follows; the rest of that message still holds:';

/** What the agent has to know beside the task, in front of it. */
export function correctionOf(board: CardBoard, message: ChatMessage): ChatMessage[] {
  const card = cardFinder(board)(message.kbCard ?? '');
  const sent = snapshotSentWith(message);
  if (!card || !sent || (sent.title === card.title && sent.content === card.content)) return [];
  const content = `[${edited(card.id)}\n${card.title}\n${board.kbText(card.content)}]`;
  return [{ role: 'user', _hidden: true, _aviso: true, content }];
}
