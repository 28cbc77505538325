// Cards that were at work when their data root came to this installation. Their agents may have yet to get them.
import { allCards } from '../board/live/general.ts';
import type { Companions } from '../workspaces/newcomers/records.ts';
import type { CardParts } from './parts.ts';
import type { CardPorts } from './ports.ts';

type Ports = Pick<CardPorts, 'board' | 'live' | 'runner' | 'saveBoard'>;

export function cardCompanions({ board, live, runner, saveBoard }: Ports, { stops }: CardParts): Companions {
  const waiting = () =>
    allCards(live.KB).filter(
      (card) => card.runState === 'running' && !board.kbEnHechos(card) && !runner.newcomers.mayGoOn('card', card.id),
    );

  return {
    describe({ root }) {
      if (!root) return [];
      const { length } = waiting();
      return length > 0 ? [length === 1 ? 'Una tarjeta en proceso' : `${length} tarjetas en proceso`] : [];
    },
    async refuse({ root }) {
      if (!root) return true;
      for (const card of waiting()) stops.kbStopCard(card);
      return saveBoard();
    },
  };
}
