import type { Clock } from '../../base/clock.ts';
import type { BoardDocument, CardFields, KanbanCard } from '../records.ts';
import { kbId } from './general.ts';

/** What an empty card and an empty template begin with. */
export function emptyFields(clock: Clock): CardFields & { createdAt: number } {
  const now = clock.now();
  return {
    title: '',
    content: '',
    workspaceId: '',
    workspaceName: '',
    agentConvId: '',
    agentTitle: '',
    priority: 'none',
    images: [],
    createdAt: now,
    updatedAt: now,
  };
}

/** A new card, which stands nowhere yet. `fields` win over those of an empty card. */
export function newCard(document: BoardDocument, clock: Clock, fields: Partial<KanbanCard> = {}): KanbanCard {
  return {
    id: kbId(document, clock),
    ...emptyFields(clock),
    column: '',
    createdBy: 'user',
    runState: 'idle',
    ...fields,
  };
}
