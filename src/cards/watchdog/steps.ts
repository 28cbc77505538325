// Carries out what was decided about a card.
import { attempt } from '../../base/answer.ts';
import { ANSWER_FIRST } from '../../board/lifecycle/reasons.ts';
import { kbEnRevision } from '../../board/live/parking.ts';
import type { KanbanCard } from '../../board/records.ts';
import { titleOf } from '../../conversations/actions/listing.ts';
import type { ChatHost } from '../../conversations/live/host.ts';
import type { CardParts } from '../parts.ts';
import type { CardPorts } from '../ports.ts';
import { forgetCard, kbUnblocked } from '../watch-state.ts';
import type { Changes } from './changes.ts';
import type { Action, Push } from './decide.ts';
import { BUILD_LOCK, buildSpacing, KB_NUDGE_COOLDOWN } from './limits.ts';
import type { Seen, Tick } from './look.ts';
import type { Rests } from './rests.ts';
import {
  kbCloseText,
  kbNudgeText,
  kbVerifyText,
  NOTICES,
  REASONS,
  waitsForWorkspace,
  workspaceGivenUp,
} from './texts.ts';

/**
 * Being a mapped type, it makes a new action fail to compile until it has a step here. `joinGroup`
 * is left out and must be handled by the caller.
 */
type Steps = { readonly [Name in Exclude<Action, 'joinGroup'>]: (seen: Seen, tick: Tick) => void };

/** What each kind of push spends. */
const BUDGET = { close: 'cierreCount', verify: 'verifyCount', nudge: 'nudgeCount' } as const;

export function createSteps(ports: CardPorts, parts: CardParts, { change }: Changes, rests: Rests): Steps {
  const { board, chats, live, runner, spaces, toast } = ports;
  const { state } = parts;
  const TEXTS = { close: kbCloseText, nudge: kbNudgeText, verify: (card: KanbanCard) => kbVerifyText(card, board) };

  // The end of the cooldown is counted in the tick's `watched` time, not in clock time, so it must
  // be compared with `watched` again.
  const cool = ({ id }: KanbanCard, { watched }: Tick) => void state.kbPingState.set(id, watched + KB_NUDGE_COOLDOWN);

  // Not a mere query: the blocked mark is cleared and the cooldown set before the gate is asked,
  // so a refused card cools down too.
  function mayStart(host: ChatHost, { card }: Seen, tick: Tick): boolean {
    kbUnblocked(state, card);
    cool(card, tick);
    return runner.stops.autoTurnAllowed(host, { counts: false });
  }

  // Call it after the start. Without a busy panel, `reqId` could be that of an earlier turn, and
  // `hasFailedOn` would then blame the card for that turn's error.
  function tieToTurn(card: KanbanCard, { panel }: ChatHost): void {
    if (panel.busy) change(card, { runReqId: panel.reqId });
  }

  /**
   * Starts a turn that pushes the card on. A refusal of the gate costs what was spent, but for a request to close,
   * which asks for no work.
   */
  function push(kind: Push): (seen: Seen, tick: Tick) => void {
    const budget = BUDGET[kind];
    return (seen, tick) => {
      const { card, host } = seen;
      if (!host) return;
      const spent = card[budget] ?? 0;
      // Spent before the start, so the text is built from a card whose count already includes this
      // push.
      change(card, { [budget]: spent + 1 });
      const isAllowed = mayStart(host, seen, tick);
      if (isAllowed && parts.nudges.kbHiddenTurn(host, TEXTS[kind](card), [card.id])) {
        tick.started.add(host);
        tieToTurn(card, host);
      } else if (isAllowed || kind === 'close') {
        // With `nudgeCount` at 1, the push raises it to 2. If the gate allows it but no turn
        // begins, it goes back to 1; if the gate refuses, it stays at 2. A refused `close` is
        // given back as well.
        change(card, { [budget]: spent });
      }
    };
  }

  function stall({ card, host }: Seen, { watched }: Tick): void {
    rests.kbBlockedTooLong(card, watched, host);
  }

  return {
    leave() {},
    forget: ({ card }) => forgetCard(state, card),
    end: ({ card }) => rests.halt(card),

    ask({ card, question }) {
      if (!question) return;
      const { owner, reason } = question;
      const { executionId = null, noAutoRecover, waitingForUser: known } = card;
      // Written anew only for another task or another run. On a repeat, `noAutoRecover` is already
      // true from the line below, and a rewrite would lose the value it had before the question.
      if (known?.owner !== owner || (known?.executionId ?? null) !== executionId) {
        card.waitingForUser = { owner, executionId, reason, priorNoAutoRecover: Boolean(noAutoRecover) };
      }
      const why = ANSWER_FIRST + reason;
      // `park` returns false for a card that was not at work where it stands, so one that is
      // already in review has to be recognised separately.
      const isParked = rests.park(card, { reason: why, withLine: false }) || kbEnRevision(live.KB, card);
      change(card, { noAutoRecover: true });
      if (!isParked || card.doneAnswer?.rk || card.doneAnswer?.rkPend) return;
      // A reason that is already there is kept; `why` only fills an empty one.
      change(card, { revisarMotivo: card.revisarMotivo || why, lineaRevisarPendiente: true });
    },

    deliver({ card }, tick) {
      cool(card, tick);
      parts.play.deliver(card);
    },

    adopt({ card, holder }) {
      const chat = chats.index()?.find(({ id }) => id === holder?.panel.convId);
      if (chat) change(card, { agentConvId: chat.id, agentTitle: titleOf(chat) });
    },

    // Counts as blocked whether or not the queue moves, so a queue that stays stuck costs the card
    // a rest in the end.
    drain(seen, tick) {
      if (seen.host) void runner.queue.panelDrainOne(seen.host);
      stall(seen, tick);
    },

    stall,

    hold(seen, tick) {
      cool(seen.card, tick);
      stall(seen, tick);
    },

    awaitLoad(seen, tick) {
      state._kbHydWait.set(seen.card.id, seen.loadTicks + 1);
      stall(seen, tick);
    },

    buildHome({ home }, tick) {
      if (!home) return;
      const { watched } = tick;
      tick.hasBuilt = true;
      const { id } = home;
      // Count, next time and lock are all noted before the build is tried, so a failed build
      // counts too. The first try stores `veces` 1 and waits `buildSpacing(1)`, the second stores
      // 2.
      const veces = (state._kbEsperaIntento.get(id)?.veces ?? 0) + 1;
      state._kbEsperaIntento.set(id, { veces, proximo: watched + buildSpacing(veces) });
      state._kbAutoOpened.set(id, watched + BUILD_LOCK);
      attempt(() => spaces.buildWsInBackground(id));
    },

    awaitHome({ card, home }, { watched }) {
      // Only the first sighting is stored, so the wait is measured from its beginning. The toast
      // below likewise appears once per card for as long as its id stays in the set.
      if (!state._kbEsperaWs.has(card.id)) state._kbEsperaWs.set(card.id, watched);
      if (state._kbEsperaAviso.has(card.id)) return;
      state._kbEsperaAviso.add(card.id);
      toast(waitsForWorkspace(card.title, home?.name));
    },

    giveUpHome({ card, home }) {
      rests.park(card, { reason: REASONS.noWorkspace });
      const notice = workspaceGivenUp(card.title, home?.name);
      toast(notice);
      // At night nobody sees the toast.
      const manager = chats.manager();
      if (manager) rests.tell(manager, notice);
    },

    letWork({ card }, tick) {
      kbUnblocked(state, card);
      cool(card, tick);
    },

    pause: ({ card }) => kbUnblocked(state, card),

    rest({ card, host }) {
      kbUnblocked(state, card);
      // `kbDescansa` returns false only once it has given the card up, so the chat hears nothing
      // of an ordinary rest.
      if (!rests.kbDescansa(card)) rests.tellGivenUp(host, [card], NOTICES.givenUp);
    },

    finish({ card, host }) {
      // Has to come first: `tellGivenUp` looks at whether the card is now in review to choose
      // between a line and a notice.
      rests.giveUp(card, REASONS.notClosed);
      rests.tellGivenUp(host, [card], NOTICES.unconfirmed);
    },

    resume(seen, tick) {
      const { card, host } = seen;
      if (!host) return;
      // Draws on the same budget as a nudge, but is not given back when the gate refuses or no
      // turn begins.
      change(card, { nudgeCount: (card.nudgeCount ?? 0) + 1 });
      if (!mayStart(host, seen, tick)) return;
      tick.started.add(host);
      host.panel._resumed = false;
      runner.runs.start(host, { automatic: true });
      tieToTurn(card, host);
    },

    close: push('close'),
    verify: push('verify'),
    nudge: push('nudge'),
  };
}
