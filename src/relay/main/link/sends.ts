// What the web server sends without waiting for an answer, such as a stop: it acts once however often it comes. Also the
// questions of running turns, which such a send answers.
import type { Clock } from '../../../base/clock.ts';
import { HOUR } from '../../../base/durations.ts';

const SEEN_MAX = 20_000;
const ASK_MAX_AGE = 6 * HOUR;

export interface Sends {
  /** What became of the send with this id. From now on a new one counts as under way. */
  arrive(sid: string): 'new' | 'under way' | 'done';
  done(sid: string): void;
  /** Forgets those under way: they are lost, and act when they come again. */
  forgetUnderWay(): void;
}

export function createSends(): Sends {
  const sendsSeen = new Set<string>();
  const sendsInFlight = new Set<string>();
  return {
    arrive(sid) {
      if (sendsSeen.has(sid)) return 'done';
      if (sendsInFlight.has(sid)) return 'under way';
      sendsInFlight.add(sid);
      return 'new';
    },
    done(sid) {
      sendsInFlight.delete(sid);
      sendsSeen.add(sid);
      for (const oldest of sendsSeen) {
        if (sendsSeen.size <= SEEN_MAX) break;
        sendsSeen.delete(oldest);
      }
    },
    forgetUnderWay: () => sendsInFlight.clear(),
  };
}

export interface Asks {
  add(id: string, text: string): void;
  /** Ends a question that was answered or taken back. False when it is not open. */
  close(id: string): boolean;
  /** Ends all of them: no turn is left that could wait for an answer. */
  clear(): void;
  /** All open questions, for a web server that has just come in. While no turn waits, the oldest are dropped. */
  open(isAwaited: boolean): string[];
}

export function createAsks(clock: Clock): Asks {
  const asks = new Map<string, { text: string; at: number }>();
  return {
    add: (id, text) => void asks.set(id, { text, at: clock.monotonic() }),
    close: (id) => asks.delete(id),
    clear: () => asks.clear(),
    open(isAwaited) {
      for (const [id, { at }] of asks) if (!isAwaited && clock.monotonic() - at > ASK_MAX_AGE) asks.delete(id);
      return Array.from(asks.values(), ({ text }) => text);
    },
  };
}
