import type { Clock } from '../../base/clock.ts';
import type { BoardDocument, KanbanCard } from '../records.ts';
import { kbId } from './general.ts';

/** It stands nowhere yet. `fields` win over those of an empty card. */
export function newCard(document: BoardDocument, clock: Clock, fields: Partial<KanbanCard> = {}): KanbanCard {
  const now = clock.now();
  return {
    id: kbId(document, clock),
    title: '',
    content: '',
    workspaceId: '',
    workspaceName: '',
    agentConvId: '',
    agentTitle: '',
    priority: 'none',
    images: [],
    column: '',
    createdAt: now,
    updatedAt: now,
    createdBy: 'user',
    runState: 'idle',
    ...fields,
  };
}
