// What a card that stands in a message is drawn from: the live card, else what the message remembers of it.

import { parseJson, recordOf, textOf } from '../../../base/json.ts';
import { beginningOf } from '../../../base/prose.ts';
import type { CardSnapshot } from '../../../conversations/card-fields.ts';
import type { ChatMessage } from '../../../conversations/records.ts';
import { t } from '../../../ui/page/index.ts';
import { kbCardAnywhere } from '../../live/general.ts';
import { priorityClass, priorityLabel } from '../../live/priorities.ts';
import { keepCardTexts } from '../../live/texts.ts';
import type { KanbanCard } from '../../records.ts';
import { kbCardRealWs } from '../card/real-workspace.ts';
import { agentLabel, SNIPPET_MAX, shownTitle, snippetOf } from '../card/texts.ts';
import { session } from '../outside.ts';
import { parseKbTaskText } from './task-text.ts';

/** What an embed is drawn from. `isHtml`: its content is a card's, else the plain text of the message. */
export interface EmbedSource {
  card: Partial<CardSnapshot>;
  isHtml: boolean;
}

export interface EmbedFace {
  title: string;
  snippet: string;
  chips: string[];
  priority: string;
}

export const kbSnapOf = (cardId: string): CardSnapshot | null => {
  const card = kbCardAnywhere(session.live.KB, cardId);
  if (!card) return null;
  return {
    title: card.title || '',
    content: card.content || '',
    executionId: card.executionId || null,
    priority: card.priority || 'none',
    workspaceName: kbCardRealWs(card).name,
    agentTitle: card.agentTitle || '',
  };
};

/** The snapshot that a message holds. A stored one may still be JSON text, or damaged. */
function snapshotIn(stored: ChatMessage['kbCardSnap']): Partial<CardSnapshot> | null {
  const snapshot = { ...recordOf(typeof stored === 'string' ? parseJson(stored) : stored) };
  keepCardTexts(snapshot);
  return Object.keys(snapshot).length > 0 ? snapshot : null;
}

/**
 * What an embed falls back to once its card is gone. `seen`: the card as it was on the board when the message was
 * drawn.
 */
export function sourceOf(
  cardId: string,
  stored: ChatMessage['kbCardSnap'],
  text: string,
  seen?: KanbanCard,
): EmbedSource | null {
  const card = snapshotIn(stored) ?? seen;
  if (card) return { card, isHtml: true };
  if (!text) return null;
  const task = parseKbTaskText(text);
  const isOwn = task && (!cardId || task.id === cardId);
  const { title, body: content } = isOwn ? task : { title: t('kbBoardTask'), body: text };
  return { card: { title, content, priority: 'none' }, isHtml: false };
}

/** What an embed shows. `live`: the card, when it is on a board. */
export function faceOf(card: Partial<CardSnapshot>, isHtml: boolean, live?: KanbanCard): EmbedFace {
  const workspace = live ? kbCardRealWs(live).name : textOf(card.workspaceName);
  const agent = textOf(card.agentTitle);
  const priority = card.priority || 'none';
  return {
    title: card.purged ? t('kbCardDeleted') : shownTitle(textOf(card.title)),
    snippet: isHtml ? snippetOf(card) : beginningOf(textOf(card.content), SNIPPET_MAX),
    chips: [workspace, agent && agentLabel(agent), priority === 'none' ? '' : priorityLabel(priority)].filter(Boolean),
    priority: priorityClass(priority),
  };
}
