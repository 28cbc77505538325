// Tells an agent of edits to its cards. A card's task may wait for hours, and be worked on for as long, and its user
// edits the card meanwhile.
import type { CardBoard } from '../../../board/card-board.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { LiveChat } from '../../../conversations/live/chat.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { cardFinder } from '../../../outcome/tasks/cards.ts';
import { isOfAnotherRun, snapshotSentWith } from '../../../outcome/tasks/holds.ts';

type Words = Pick<KanbanCard, 'title' | 'content'>;

const isSame = (sent: Words, card: Words) => sent.title === card.title && sent.content === card.content;

const edited = (id: string) =>
  `The user has edited the board card [${id}] since the message with its task was written. Its title and description ` +
  'are now as follows; the rest of that message still holds:';

const noteOn = (board: CardBoard, { id, title, content }: KanbanCard): ChatMessage => ({
  role: 'user',
  _hidden: true,
  _aviso: true,
  content: `[${edited(id)}\n${title}\n${board.kbText(content)}]`,
});

/** The note that stands in front of a task whose card was edited since. */
export function correctionOf(board: CardBoard, message: ChatMessage): ChatMessage[] {
  const card = cardFinder(board)(message.kbCard ?? '');
  const sent = snapshotSentWith(message);
  return card && sent && !isSame(sent, card) ? [noteOn(board, card)] : [];
}

/** The same for tasks that an earlier turn took. From now on they ask for what their cards say. */
export function lateCorrections(board: CardBoard, { _turnTaskUsers, _turnTaskCards }: LiveChat): ChatMessage[] {
  const cardOf = cardFinder(board);
  return [...(_turnTaskCards?.keys() ?? [])].flatMap((id) => {
    const card = cardOf(id);
    if (!card || card.runState === 'done') return [];
    const tasks = (_turnTaskUsers ?? []).filter((task) => !isOfAnotherRun(task, card));
    const outdated = tasks.flatMap(({ kbCardSnaps }) => kbCardSnaps?.[id] ?? []).filter((sent) => !isSame(sent, card));
    for (const sent of outdated) Object.assign(sent, { title: card.title, content: card.content });
    return outdated.length > 0 ? [noteOn(board, card)] : [];
  });
}
