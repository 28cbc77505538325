// An agent puts a card onto the board. It lands in the user's backlog, which nobody starts but the user.
import { textOf } from '../../base/json.ts';
import { beginningOf } from '../../base/prose.ts';
import { newCard } from '../../board/live/card.ts';
import { kbWriteBoard } from '../../board/live/general.ts';
import { listOf } from '../../board/live/order.ts';
import { KB_PRIOS } from '../../board/live/priorities.ts';
import { columnOrFirst } from '../../board/operations/lists.ts';
import type { KanbanCard } from '../../board/records.ts';
import { encodedDirective, fieldsOf, wordsOf } from '../../outcome/directives/directive.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import { escapeHtml } from '../../ui/escape.ts';
import { t } from '../../ui/strings.ts';
import type { CardPorts } from '../ports.ts';

interface DirectivePorts extends Pick<CardPorts, 'clock' | 'live'> {
  board: Pick<CardPorts['board'], 'save' | 'repaint'>;
  chats: Pick<CardPorts['chats'], 'index'>;
  spaces: Pick<CardPorts['spaces'], 'list'>;
}

const TITLE_MAX = 140;

const isPriority = (name: string): name is KanbanCard['priority'] => Object.hasOwn(KB_PRIOS, name);

interface Wish {
  title: string;
  content: string;
  priority: string;
  workspaceId: string;
  workspaceName: string;
  agentConvId: string;
}

function wishIn(text: string): Wish | undefined {
  const { title, content, priority, workspaceId, workspaceName, agentConvId } = fieldsOf(text);
  const wish = {
    title: wordsOf(title),
    content: wordsOf(content),
    priority: textOf(priority),
    workspaceId: textOf(workspaceId),
    workspaceName: wordsOf(workspaceName),
    agentConvId: textOf(agentConvId),
  };
  return wish.title || wish.content ? wish : undefined;
}

function fieldsFor(wish: Wish, { chats, spaces }: DirectivePorts): Partial<KanbanCard> {
  const all = spaces.list();
  const workspace =
    all.find(({ id }) => id === wish.workspaceId) ?? all.find(({ name }) => name && name === wish.workspaceName);
  const agent = chats.index()?.find(({ id }) => id === wish.agentConvId);
  return {
    title: beginningOf(wish.title, TITLE_MAX) || t('kbUntitled'),
    content: escapeHtml(wish.content).replace(/\r\n?|\n/g, '<br>'),
    workspaceId: workspace?.id ?? '',
    workspaceName: workspace?.name ?? wish.workspaceName,
    agentConvId: agent?.id ?? '',
    agentTitle: agent?.title ?? '',
    priority: isPriority(wish.priority) ? wish.priority : 'none',
    createdBy: 'zuv',
  };
}

/** Puts the card below the other planned ones. False without a board. */
function addCard(wish: Wish, ports: DirectivePorts): boolean {
  const { board, clock, live } = ports;
  const target = kbWriteBoard(live.KB);
  const column = target && columnOrFirst(target, 'waiting');
  if (!target || column === undefined) return false;
  const card = newCard(live.KB, clock, { ...fieldsFor(wish, ports), column });
  target.cards[card.id] = card;
  listOf(target, column).push(card.id);
  board.save();
  board.repaint();
  return true;
}

/** The directive that adds a card. `ports` is asked when one comes. */
export const addCardDirective = (ports: () => DirectivePorts): Directive =>
  encodedDirective({
    name: 'kanban_add',
    read: wishIn,
    carryOut: (wish) => (addCard(wish, ports()) ? 'added a Kanban card' : '⚠ kanban_add: there is no board'),
  });
