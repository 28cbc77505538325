// Once a minute: a card that was started is worked on until it is done, asks its user something or is given up.
import { attempt } from '../../base/answer.ts';
import { allCards } from '../../board/live/general.ts';
import { kbAparcadasEnSuSitio } from '../../board/live/parking.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { CardParts, Watchdog } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import { forgetWaits } from '../watch-state.ts';
import { createChanges } from './changes.ts';
import { decide } from './decide.ts';
import { createGroup } from './group.ts';
import { FIRST_SWEEP, KB_NUDGE_GRACE, restLength, TICK } from './limits.ts';
import { createLook, isRunning, type Seen, type Tick } from './look.ts';
import { createPlanRescue } from './plan-rescue.ts';
import { createRests } from './rests.ts';
import { createSteps } from './steps.ts';

/** The most of the time between two ticks that counts as waiting. In a longer one the computer slept. */
const GAP_MAX = 3 * TICK;

export function createWatchdog(ports: CardPorts, parts: CardParts): Watchdog {
  const { board, chats, clock, live, runner } = ports;
  const { state } = parts;
  const changes = createChanges(ports);
  const rests = createRests(ports, parts, changes);
  const steps = createSteps(ports, parts, changes, rests);
  const watchGroup = createGroup(ports, parts, changes, rests);
  const look = createLook(ports, parts);
  const planKeepWorkingTick = createPlanRescue(ports);

  let watched = 0;
  let lastTick = clock.monotonic();

  /**
   * Counts the time in which something could happen. All waits go by it but the rests, which are stored and go by the
   * calendar.
   */
  function countTime(): number {
    const now = clock.monotonic();
    watched += Math.min(now - lastTick, GAP_MAX);
    lastTick = now;
    return watched;
  }

  /** Cuts a rest that is too long. The clock may have gone back since it began. */
  function boundRest(card: KanbanCard): void {
    const latest = clock.now() + restLength(card.restCount ?? 0);
    if ((card.nudgeAfter ?? 0) > latest) changes.change(card, { nudgeAfter: latest });
  }

  /** Brings the card's waits up to date: the panel of its agent may have come or gone since the last tick. */
  function meet({ card, host, home, panel, isAgentGone }: Seen): void {
    if (isAgentGone) return;
    if (!host) {
      if (panel === 'none') state._kbHydWait.delete(card.id);
      state.kbPingState.delete(card.id);
      return;
    }
    if (home && state._kbEsperaWs.has(card.id)) state._kbEsperaIntento.delete(home.id);
    forgetWaits(state, card);
    if (!state.kbPingState.has(card.id)) state.kbPingState.set(card.id, watched + KB_NUDGE_GRACE);
  }

  function watchCards(): void {
    const tick: Tick = { watched: countTime(), started: new Set(), hasBuilt: false };
    const cards = board
      .cards()
      .filter((card) => !ports.isRunElsewhere(card) && runner.newcomers.mayGoOn('card', card.id));
    const see = look(cards, tick);
    const group: KanbanCard[] = [];

    function watch(card: KanbanCard): void {
      const seen = see(card);
      if (isRunning(card)) {
        boundRest(card);
        meet(seen);
      }
      const action = decide(seen);
      if (typeof action === 'object') rests.park(card, action);
      else if (action === 'joinGroup') group.push(card);
      else steps[action](seen, tick);
    }

    for (const card of cards) attempt(() => watch(card));
    attempt(() => watchGroup(group, tick));
    changes.store();
  }

  /**
   * Has chats write the review lines that they owe. Each goes through all cards for that, so only those that owe one
   * are asked.
   */
  function writeLines(): void {
    const owing = allCards(live.KB).filter(({ lineaRevisarPendiente }) => lineaRevisarPendiente);
    for (const host of chats.all()) {
      const owes = host.panel._lineaEspera || owing.some((card) => host.isAgentOf(card));
      if (owes) attempt(() => parts.lines.kbLineasPendientes(host));
    }
  }

  function kbKeepWorkingTick(): void {
    if (runner.web.webExecutionBlocked()) return;
    attempt(writeLines);
    attempt(() => kbAparcadasEnSuSitio(live.KB, clock));
    attempt(ports.kbBarridoParaRevisar);
    attempt(watchCards);
  }

  return {
    kbKeepWorkingTick,
    planKeepWorkingTick,
    start() {
      clock.every(TICK, () => attempt(planKeepWorkingTick));
      clock.every(TICK, kbKeepWorkingTick);
      clock.after(FIRST_SWEEP, () => attempt(ports.kbBarridoParaRevisar));
    },
  };
}
