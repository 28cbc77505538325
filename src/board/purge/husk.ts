// What is left of a purged card's snapshot: enough to draw its chip, and nothing that the user wrote.
import { isRecord, recordOf } from '../../base/json.ts';
import type { CardSnapshot } from '../../conversations/card-fields.ts';

export const HUSK_TITLE = 'Tarjeta borrada';

const isText = (value: unknown) => typeof value === 'string';

/** The fields that a husk may carry, and what each may hold. */
const CAMPOS_CASCARA = new Map<string, (value: unknown) => boolean>([
  ['purged', (value) => value === true],
  ['title', (value) => !value || value === HUSK_TITLE],
  ['content', (value) => !value],
  ['priority', (value) => value === 'none'],
  ['id', isText],
  ['executionId', (value) => value === null || isText(value)],
  ['workspaceName', isText],
  ['agentTitle', (value) => value === ''],
]);

/** A card id as text. Only a number or a text that is not empty is one. */
export function cardIdOf(value: unknown): string | undefined {
  return typeof value === 'number' || (isText(value) && value) ? String(value) : undefined;
}

/** Makes a snapshot's husk. `agentTitle` is not kept: it usually repeats the card's title. */
export function cascara(snapshot: unknown): CardSnapshot {
  const { id, executionId, workspaceName } = recordOf(snapshot);
  const cardId = cardIdOf(id);
  return {
    purged: true,
    title: HUSK_TITLE,
    content: '',
    priority: 'none',
    ...(cardId !== undefined && { id: cardId }),
    executionId: isText(executionId) && executionId ? executionId : null,
    ...(isText(workspaceName) && { workspaceName }),
  };
}

/** Whether the value is a husk. The `purged` mark alone proves nothing: a husk may have been filled again. */
export function esCascara(value: unknown): boolean {
  if (!isRecord(value) || value.purged !== true) return false;
  return Object.entries(value).every(([name, held]) => {
    const allows = CAMPOS_CASCARA.get(name);
    return allows !== undefined && (held === undefined || allows(held));
  });
}
