// A damaged file may hold anything where a text belongs. One such field must not keep the whole board from being drawn.
import { type Fields, isRecord } from '../../base/json.ts';
import type { CardAnswer, KanbanCard } from '../records.ts';

const CARD_TEXTS: readonly (keyof KanbanCard)[] = [
  'title',
  'content',
  'priority',
  'model',
  'agentConvId',
  'agentTitle',
  'workspaceId',
  'workspaceName',
  'revisarMotivo',
];

const ANSWER_TEXTS: readonly (keyof CardAnswer)[] = ['text', 'rk', 'rkPend'];

/**
 * Makes texts of these fields. Anything else becomes its JSON, so that nothing of it is lost. What is empty reads as no
 * text already.
 */
export function keepTexts(record: Fields, names: readonly string[]): void {
  for (const name of names) {
    const value = record[name];
    if (value && typeof value !== 'string') record[name] = JSON.stringify(value);
  }
}

/** Makes texts of all fields of a card or a template that should be one. */
export function keepCardTexts(card: Fields): void {
  keepTexts(card, CARD_TEXTS);
  if (isRecord(card.doneAnswer)) keepTexts(card.doneAnswer, ANSWER_TEXTS);
}
