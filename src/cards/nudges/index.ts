// Turns that the application starts for a card.
import type { Nudges } from '../parts.ts';
import type { CardPorts } from '../ports.ts';

export function createNudges(_ports: CardPorts): Nudges {
  return { kbHiddenTurn: () => false };
}
