// The user stops a card, and no more than that.
import type { CardParts, CardStops } from '../parts.ts';
import type { CardPorts } from '../ports.ts';

export function createCardStops(_ports: CardPorts, _parts: CardParts): CardStops {
  return { kbStopCard() {} };
}
