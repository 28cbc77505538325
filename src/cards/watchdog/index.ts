// Once a minute: a card that was started is worked on until it is done, asks its user something or is given up.
import type { CardParts, Watchdog } from '../parts.ts';
import type { CardPorts } from '../ports.ts';

export function createWatchdog(_ports: CardPorts, _parts: CardParts): Watchdog {
  return { kbKeepWorkingTick() {}, planKeepWorkingTick() {}, start() {} };
}
