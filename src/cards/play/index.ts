// ▶: cards start anew, and reach their agents one after another.
import type { CardParts, Play } from '../parts.ts';
import type { CardPorts } from '../ports.ts';

export function createPlay(_ports: CardPorts, _parts: CardParts): Play {
  return { kbRunCards() {} };
}
