import { MINUTE } from '../base/durations.ts';

export const waits = {
  /** Before the first poll of a page, or after a change of the settings. */
  firstPoll: 200,
  /** Between two polls: after an answer, without one, and while the page has not stored what came. */
  nextPoll: 3_000,
  pollAfterFailure: 8_000,
  pollWhileBusy: MINUTE / 2,
  /** Before the settings are read again that could not be: a drive may be away for a moment. */
  unreadSettings: MINUTE / 2,
  /** For one answer of the relay: to a poll or a confirmation, to a piece of a reply, to anything else. */
  relayPoll: 45_000,
  relaySend: 70_000,
  relayQuestion: 20_000,

  /** Before the page looks for replies that an earlier one left, and between two looks. */
  firstReplies: 8_000,
  nextReplies: 2 * MINUTE,
  /** How long the relay may keep a message to itself, after it was out of reach. */
  crossing: MINUTE,
  /** Before a message is tried again that the manager's chat could not take; twice as long each time. */
  storeAgain: 2_000,
  storeAgainAtMost: MINUTE,
  /** What the phone does not get takes longer to read than other toasts. */
  notice: 5_000,
};
