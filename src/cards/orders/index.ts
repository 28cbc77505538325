// What an agent orders of the board, and what the manager is told of it.
import type { BoardDocument } from '../../board/records.ts';

export const kanbanContext = (_document: BoardDocument): string => '';
