// Cards at work, put together once.
import { createReviewLines } from './lines/index.ts';
import { createNudges } from './nudges.ts';
import { createOwners } from './owners/index.ts';
import type { CardParts } from './parts.ts';
import { createPlay } from './play/index.ts';
import type { CardPorts } from './ports.ts';
import { createCardStops } from './stop/index.ts';
import { createWatchState, kbResetZuvNudge, renewGroup } from './watch-state.ts';
import { createWatchdog } from './watchdog/index.ts';

/** Makes the parts. Starts nothing and reads nothing. */
export function createCards(ports: CardPorts): CardParts {
  const state = createWatchState();
  const parts = { state } as CardParts;
  return Object.assign(parts, {
    group: { kbResetZuvNudge: () => kbResetZuvNudge(state), renew: () => renewGroup(state, ports.storage) },
    owners: createOwners(ports),
    play: createPlay(ports, parts),
    stops: createCardStops(ports, parts),
    nudges: createNudges(ports),
    lines: createReviewLines(ports),
    watchdog: createWatchdog(ports, parts),
  });
}
