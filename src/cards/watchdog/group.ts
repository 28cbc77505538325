// The cards that the manager works, pushed as one: each push names one of them, and they take turns.
import { numberOf } from '../../base/json.ts';
import { readStored, writeStored } from '../../base/storage.ts';
import { kbEnRevision } from '../../board/live/parking.ts';
import type { KanbanCard } from '../../board/records.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { CardParts } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import { GROUP_RESTS, kbResetZuvNudge, kbUnblocked, renewGroup } from '../watch-state.ts';
import type { Changes } from './changes.ts';
import { decideGroup, type GroupAction } from './group-decide.ts';
import { KB_NUDGE_COOLDOWN, KB_NUDGE_GRACE, restLength } from './limits.ts';
import type { Tick } from './look.ts';
import type { Rests } from './rests.ts';
import { hasFailedOn, standingOf } from './standing.ts';
import { kbGroupNudgeText, kbGroupVerifyText, NOTICES, REASONS } from './texts.ts';

interface Group {
  cards: readonly KanbanCard[];
  manager: ChatHost;
}

/**
 * Returns the function that a tick calls once with the manager's cards. It gathers the group's
 * state, has decideGroup name one action and runs the step of that name. The pause between pushes
 * is kept in `state` and goes by watched time; rests are kept in storage and go by the calendar.
 */
export function createGroup(ports: CardPorts, parts: CardParts, { change }: Changes, rests: Rests) {
  const { chats, clock, live, runner, storage } = ports;
  const { state } = parts;

  const stored = (key: string) => numberOf(readStored(storage, key));

  /** Chooses the card that was chosen longest ago. */
  function kbZuvUna(cards: readonly KanbanCard[], { watched }: Tick): KanbanCard | undefined {
    // A card not chosen yet counts as -1 and goes before those with a time. Ties keep the order in
    // which the cards came, since the sort is stable.
    const lastTime = ({ id }: KanbanCard) => state._kbZuvEmpuje.get(id) ?? -1;
    const [card] = cards.toSorted((one, other) => lastTime(one) - lastTime(other));
    // Set before anything is sent, so a card whose push is refused still goes to the back of the
    // line.
    if (card) state._kbZuvEmpuje.set(card.id, watched);
    return card;
  }

  function unblock({ cards }: Group): void {
    for (const card of cards) kbUnblocked(state, card);
  }

  function cool({ watched }: Tick): void {
    state._kbZuvPingAfter = watched + KB_NUDGE_COOLDOWN;
  }

  /** Pushes the manager on with one card. False when nothing was sent. */
  function push(group: Group, card: KanbanCard, text: string, tick: Tick): boolean {
    const { manager } = group;
    unblock(group);
    // Comes before the checks, so a hidden turn that is refused also costs the cooldown, though it
    // adds nothing to the count of pushes.
    cool(tick);
    // Once the user lets the manager work again, the group begins anew.
    if (!runner.stops.autoTurnAllowed(manager, { counts: false })) {
      kbResetZuvNudge(state);
      return false;
    }
    if (!parts.nudges.kbHiddenTurn(manager, text, [card.id])) return false;
    state._kbZuvPingCount++;
    return true;
  }

  function park({ cards, manager }: Group, reason: string, notice: string): void {
    for (const card of cards) {
      rests.park(card, { reason });
      // Asked after the parking, which may be what brings the card there. The flag is what
      // writeLines looks for in a later tick.
      if (kbEnRevision(live.KB, card)) card.lineaRevisarPendiente = true;
    }
    rests.tellGivenUp(manager, cards, notice);
    kbResetZuvNudge(state);
  }

  const steps: { readonly [Name in GroupAction]: (group: Group, tick: Tick) => void } = {
    meet(_group, { watched }) {
      // A time above 0 is also what marks the group as known. Met at minute 1, it is due at minute
      // 4.
      state._kbZuvPingAfter = watched + KB_NUDGE_GRACE;
    },
    leave() {},
    letWork(group, tick) {
      cool(tick);
      unblock(group);
    },
    // Does not unblock, unlike letWork and push: the cards are still held up, and each is checked
    // for how long.
    hold({ cards, manager }, tick) {
      cool(tick);
      for (const card of cards) rests.kbBlockedTooLong(card, tick.watched, manager);
    },
    rest() {
      // The raised count sets the length: 30 minutes for the first rest, 2 hours for the second, 8
      // hours from the third on.
      const count = stored(GROUP_RESTS.count) + 1;
      writeStored(storage, GROUP_RESTS.count, String(count));
      writeStored(storage, GROUP_RESTS.after, String(clock.now() + restLength(count)));
      state._kbZuvPingCount = 0;
    },
    giveUp: (group) => park(group, REASONS.groupNoProgress, NOTICES.groupGivenUp),
    // Reached when no card is left to verify and the last push has not failed.
    finish(group) {
      park(group, REASONS.groupNotClosed, NOTICES.unconfirmed);
      renewGroup(state, storage);
    },
    nudge(group, tick) {
      const card = kbZuvUna(group.cards, tick);
      if (card) push(group, card, kbGroupNudgeText(card), tick);
    },
    verify(group, tick) {
      const card = kbZuvUna(
        group.cards.filter(({ verifyCount }) => !verifyCount),
        tick,
      );
      // Marked only once the push has gone out; otherwise the card stays among those to verify.
      if (card && push(group, card, kbGroupVerifyText(card), tick)) change(card, { verifyCount: 1 });
    },
  };

  return function watchGroup(cards: readonly KanbanCard[], tick: Tick): void {
    const manager = chats.manager();
    if (cards.length === 0) kbResetZuvNudge(state);
    if (cards.length === 0 || !manager) return;
    // The clock may have gone back since the rest began.
    const latest = clock.now() + restLength(stored(GROUP_RESTS.count));
    if (stored(GROUP_RESTS.after) > latest) writeStored(storage, GROUP_RESTS.after, String(latest));
    const action = decideGroup({
      isKnown: state._kbZuvPingAfter > 0,
      isDue: tick.watched >= state._kbZuvPingAfter && clock.now() >= stored(GROUP_RESTS.after),
      chat: standingOf(manager, true),
      isWaiting: runner.tasks.taskWaitOnly(manager),
      isInterrupted: hasFailedOn(cards, manager),
      pushes: state._kbZuvPingCount,
      rests: stored(GROUP_RESTS.count),
      hasUnverified: cards.some(({ verifyCount }) => !verifyCount),
    });
    steps[action]({ cards, manager }, tick);
  };
}
