import { session } from '../../board/page/index.ts';
import type { Directive } from '../../outcome/reply-outcome.ts';
import { kanbanContext } from '../orders/index.ts';

export const cardOrders: readonly Directive[] = [];

/** For the manager's turns. */
export const buildKanbanContext = (): string => kanbanContext(session.live.KB);
