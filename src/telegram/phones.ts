// The manager on the phone: what is written there gets into its chat, and the answers back.
import { attemptAsync } from '../base/answer.ts';
import { STOPPED_BY_USER, stoppedBecause } from '../chat/endings.ts';
import type { ChatHost } from '../conversations/live/host.ts';
import type { QueueEntry } from '../conversations/live/turn.ts';
import type { ChatMessage } from '../conversations/records.ts';
import { esperaPropia } from '../conversations/unanswered.ts';
import { AUTO_CHAIN_MAX } from '../outcome/ports.ts';
import { esNotaDeLaApp } from '../outcome/tasks/kinds.ts';
import { isIdle } from '../turns/runner/chat-state.ts';
import { isAside } from '../turns/runner/queue/aside.ts';
import { CHAIN_ENDED } from '../turns/runner/stops/index.ts';
import { createArrivals } from './arrivals.ts';
import type { OutboxEntry } from './channels.ts';
import { type DueReply, dueReplies, restReplies } from './due.ts';
import type { PhonePorts } from './ports.ts';
import { createSending } from './sending.ts';
import { forgetShown, noteOlder, noteShown } from './shown.ts';
import { waits } from './waits.ts';

/** Why an idle chat does not go on with its task. The screen alone tells it. */
function endingOf({ panel, hasStopMark }: ChatHost): string | undefined {
  if (panel._userStopped || hasStopMark()) return stoppedBecause(STOPPED_BY_USER);
  return (panel._autoChain ?? 0) > AUTO_CHAIN_MAX ? CHAIN_ENDED : undefined;
}

export function createPhones(ports: PhonePorts) {
  const { api, clock, manager } = ports;
  const arrivals = createArrivals(ports);
  const { add, send, countUncertain, discardUncertain } = createSending(ports, noteSent);
  /** The number of the manager's last turn, when it rested at the last look. */
  let turnsAtRest: number | undefined;
  /** The messages of which a phone knows that they wait and then go on by themselves. */
  const patient = new WeakSet<ChatMessage>();

  /** Notes what a phone shows last. While nobody knows, no answer from there is tied to anything. */
  function noteSent({ chat, words, at }: OutboxEntry, isThere: boolean): void {
    const host = manager();
    if (!host) return;
    const now = clock.now();
    const known = isThere ? words : undefined;
    // What the user wrote before a late reply came may still be on its way here.
    const isLate = now - at > waits.crossing;
    if (!known || isLate) forgetShown(host.history(), now, chat);
    if (known) noteShown(host.history(), chat, known, isLate ? now + waits.crossing : now);
    void host.save();
  }

  /**
   * Puts replies into the outbox, then marks them as told: a kill in between adds the same entries again. True when
   * there was anything.
   */
  function tell(due: DueReply[]): boolean {
    if (due.length === 0 || !add(due.map(({ markTold, ...reply }) => reply))) return false;
    for (const { markTold } of due) markTold();
    void send();
    return true;
  }

  function tellDue(host: ChatHost): void {
    const { panel } = host;
    const ending = endingOf(host);
    const goesOnLater = Boolean(ending || panel._nextTry || esperaPropia(panel));
    const isNext = ({ msg }: QueueEntry) => esNotaDeLaApp(msg) && !msg._atRest;
    const isAtRest = isIdle(host) && (goesOnLater || !panel.queue.some(isNext));
    const waiting = isAside(host) ? panel.queue.map(({ msg }) => msg) : undefined;
    if (!tell(dueReplies(host.history(), { isAtRest, ending, waiting }))) return;
    void host.save();
    if (waiting?.length) host.saveQueue();
  }

  /**
   * Tells the phones that their messages wait while the chat rests. Between two turns it does so, too, but only for a
   * moment.
   */
  function tellRest(host: ChatHost): void {
    const { panel } = host;
    const before = turnsAtRest;
    turnsAtRest = isIdle(host) ? (panel._turnGen ?? 0) : undefined;
    const isKnown = panel._nextTry || !esperaPropia(panel);
    if (turnsAtRest === undefined || turnsAtRest !== before || !isKnown) return;
    const messages = new Set<ChatMessage>([...host.history(), ...panel.queue.map(({ msg }) => msg)]);
    if (!tell(restReplies([...messages], panel._nextTry, patient))) return;
    void host.save();
    host.saveQueue();
  }

  function look(): void {
    const host = manager();
    if (host) {
      tellDue(host);
      tellRest(host);
    }
    void send();
  }

  return {
    send,
    countUncertain,
    discardUncertain,

    /** Hears that the manager's chat is as the last page left it, so a message that comes again is known. */
    tgReady(): void {
      api.tgReady();
      const host = manager();
      if (!host) return;
      noteOlder(host.history());
      tellDue(host);
    },

    /** Hears that the bridge was off here. Another installation may have spoken to the phones meanwhile. */
    wasOff(): void {
      const host = manager();
      if (!host) return;
      forgetShown(host.history(), clock.now());
      void host.save();
    },

    turnOver(host: ChatHost): void {
      if (host.panel === manager()?.panel) tellDue(host);
    },

    start(): void {
      api.onTgIncoming(arrivals.take);
      api.onTgInvalidated(({ gen }) => arrivals.follow(gen));
      // The relay may be back, or the bridge on.
      api.onTgChanged(() => void send());
      clock.after(waits.firstReplies, async () => {
        const service = await attemptAsync(() => api.shareService());
        if (!service || service.missing) return;
        look();
        clock.every(waits.nextReplies, look);
      });
    },
  };
}

export type Phones = ReturnType<typeof createPhones>;
