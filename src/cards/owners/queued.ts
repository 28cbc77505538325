// A message that waits in a chat's queue may carry the tasks of several cards, each below a bullet with the card's id.
import { firstText } from '../../base/json.ts';
import type { CardBoard } from '../../board/card-board.ts';
import type { QueuedMessage } from '../../conversations/records.ts';

const BULLET = /^\s*•\s*\[([A-Za-z0-9_-]+)\]/;

const bulletOf = (line: string) => BULLET.exec(line)?.[1];

const eachOnce = (...ids: (string | null | undefined)[]) => [...new Set(ids.flatMap((id) => id || []))];

const wordsOf = ({ content, text }: QueuedMessage) => firstText(content, text);

/** The cards that the text has a bullet for. */
const kbVinnetasDe = (text: string): string[] => eachOnce(...text.split('\n').map(bulletOf));

const marksOf = ({ kbCardIds = [], kbCard }: QueuedMessage) => eachOnce(...kbCardIds, kbCard);

/**
 * The cards whose tasks a message carries. Older queues have no marks, and what the user writes is nobody's task then,
 * even if it looks like one.
 */
function cardsOf(message: QueuedMessage): string[] {
  const marks = marksOf(message);
  return marks.length === 0 && message._hidden ? kbVinnetasDe(wordsOf(message)) : marks;
}

/** Whether the message is the card's task alone, or also that of others; null when it is not the card's. */
export function kbEncargoEnCola(
  { parseKbTaskText }: Pick<CardBoard, 'parseKbTaskText'>,
  message: QueuedMessage,
  cardId: string,
): 'sola' | 'compartido' | null {
  const cards = cardsOf(message);
  if (cards.includes(cardId)) return cards.length === 1 ? 'sola' : 'compartido';
  const isUnmarked = marksOf(message).length === 0;
  return isUnmarked && parseKbTaskText(wordsOf(message))?.id === cardId ? 'sola' : null;
}

/** The text without the card's bullet and what stands below it. `cardIds` are those of the message. */
function kbQuitaBloqueDeTarjeta(text: string, cardId: string, cardIds: readonly string[]): string {
  // A task may itself hold such bullets: only the first one of each card of the message begins a block.
  const unopened = new Set([...cardIds, cardId]);
  let isInBlock = false;
  const kept = text.split('\n').filter((line) => {
    const opened = bulletOf(line);
    if (opened && unopened.delete(opened)) isInBlock = opened === cardId;
    return !isInBlock;
  });
  return kept.join('\n').trim();
}

/** Takes the card out of the message, in place. False when it carries no card any more, and should go. */
export function kbSacaDeLaCola(message: QueuedMessage, cardId: string): boolean {
  const cards = cardsOf(message);
  const retired = eachOnce(...(message._retiredCardIds ?? []), cardId);
  if (message.kbCardIds) message.kbCardIds = message.kbCardIds.filter((id) => id !== cardId);
  if (message.kbCard === cardId) delete message.kbCard;
  message._retiredCardIds = retired;
  for (const field of ['content', 'text'] as const) {
    const text = message[field];
    if (text) message[field] = kbQuitaBloqueDeTarjeta(text, cardId, [...cards, ...retired]);
  }
  return cards.some((id) => id !== cardId);
}
