// Tells an agent of edits to its cards. A card's task may wait for hours, and be worked on for as long, and its user
// edits the card meanwhile.
import { textOf } from '../../../base/json.ts';
import type { CardBoard } from '../../../board/card-board.ts';
import type { KanbanCard } from '../../../board/records.ts';
import type { ChatHost } from '../../../conversations/live/host.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { cardFinder } from '../../../outcome/tasks/cards.ts';
import { isOfAnotherRun, snapshotSentWith } from '../../../outcome/tasks/holds.ts';

type Words = Pick<KanbanCard, 'title' | 'content'>;

const picturesIn = (html: string) => html.match(/\ssrc="[^"]*"/g)?.join('') ?? '';

/** Whether an agent is given the same by both: the same words may be stored in other markup. */
function isSame({ kbLines }: CardBoard, sent: Words, card: Words): boolean {
  const [before, now] = [textOf(sent.content), card.content];
  if (sent.title !== card.title) return false;
  return before === now || (kbLines(before) === kbLines(now) && picturesIn(before) === picturesIn(now));
}

const edited = (id: string) =>
  `The user has edited the board card [${id}] since the message with its task was written. Its title and description ` +
  'are now as follows; the rest of that message still holds:';

const noteOn = (board: CardBoard, { id, title, content }: KanbanCard): ChatMessage => ({
  role: 'user',
  _hidden: true,
  _aviso: true,
  content: `[${edited(id)}\n${title}\n${board.kbLines(content)}]`,
});

/** The note that stands in front of a task whose card was edited since. */
export function correctionOf(board: CardBoard, message: ChatMessage): ChatMessage[] {
  const card = cardFinder(board)(message.kbCard ?? '');
  const sent = snapshotSentWith(message);
  return card && sent && !isSame(board, sent, card) ? [noteOn(board, card)] : [];
}

/** The same for tasks that an earlier turn took. From now on they ask for what their cards say. */
export function tellEdits(board: CardBoard, host: ChatHost): void {
  const { _turnTaskUsers = [], _turnTaskCards } = host.panel;
  const cardOf = cardFinder(board);
  for (const id of _turnTaskCards?.keys() ?? []) {
    const card = cardOf(id);
    if (!card || card.runState === 'done') continue;
    const { title, content } = card;
    const tasks = _turnTaskUsers.filter((task) => !isOfAnotherRun(task, card));
    const sent = tasks.flatMap(({ kbCardSnaps }) => kbCardSnaps?.[id] ?? []);
    const outdated = sent.filter((snapshot) => snapshot.title !== title || snapshot.content !== content);
    if (outdated.length === 0) continue;
    if (!outdated.every((snapshot) => isSame(board, snapshot, card))) host.history().push(noteOn(board, card));
    // Also where only the markup differs: no reply completes a card that is stored otherwise than its task says.
    for (const snapshot of outdated) Object.assign(snapshot, { title, content });
    // A copy of the task that page storage still has would count as another one.
    host.saveQueue();
  }
}
