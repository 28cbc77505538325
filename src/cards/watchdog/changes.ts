import type { KanbanCard } from '../../board/records.ts';
import type { CardPorts } from '../ports.ts';

/** What the watchdog changes on cards. All changes of a tick make one save. */
export function createChanges({ board, clock }: Pick<CardPorts, 'board' | 'clock'>) {
  let hasChanged = false;

  return {
    change(card: KanbanCard, fields: Partial<KanbanCard>): void {
      Object.assign(card, { ...fields, updatedAt: clock.now() });
      hasChanged = true;
    },

    store(): void {
      if (!hasChanged) return;
      hasChanged = false;
      board.save();
      board.repaint();
    },
  };
}

export type Changes = ReturnType<typeof createChanges>;
