/*
 * Pins down which step the rules choose, for a single card and for the manager's cards as a group.
 * Each row lays a few fields over a base view and names the expected result, so those fields are
 * what brings it about. The first rule that holds decides, and therefore many rows also set a
 * field that would lead elsewhere if the rules stood in another order. The views are plain data,
 * so no board, chat or clock is needed.
 */
import { expect, test } from 'vitest';
import { HOUR } from '../../base/durations.ts';
import { LEFT_UNFINISHED } from '../../board/lifecycle/reasons.ts';
import { type Action, type CardView, decide, type Park } from './decide.ts';
import { decideGroup, type GroupAction, type GroupView } from './group-decide.ts';
import { REASONS } from './texts.ts';

/** A card whose agent has ended a turn well, without closing it. Nothing was said about that yet. */
const ended: CardView = {
  card: { runState: 'running' },
  isDone: false,
  isDelivering: false,
  isAsking: false,
  isStalled: false,
  isStopped: false,
  isAtWork: false,
  isManagers: false,
  isPlaced: false,
  isAgentGone: false,
  isLeftAlone: false,
  task: 'taken',
  panel: 'open',
  isInIndex: true,
  loadTicks: 0,
  hasHome: true,
  isHomeMounted: false,
  isRebuilding: false,
  mayBuildHome: false,
  waited: 0,
  chat: 'free',
  isWaiting: false,
  isDue: true,
  isUnanswered: false,
  isInterrupted: false,
  saysDone: false,
};

/**
 * Still running, but barred from going on by itself. It is parked unless something is at work on
 * it.
 */
const failed = { card: { runState: 'running', noAutoRecover: true } } as const;
/**
 * A row's `card` replaces that of the base view whole, as the spread is shallow. So 'running' has
 * to be set again here: without it decide would take the card for one at rest and answer 'forget',
 * whatever the counts.
 */
const spent = (card: Partial<CardView['card']>) => ({ card: { runState: 'running' as const, ...card } });
/**
 * Has no panel but still a workspace, as hasHome stays true unless the row changes it.
 */
const closed = { panel: 'none' } as const;
/**
 * Expects the chat to be told by default. Rows for work that failed for good pass false, because
 * there the chat has told the user already.
 */
const parked = (reason: string, withLine = true): Park => ({ reason, withLine });

// Several rows stand on either side of a limit. A loading chat is awaited at 2 ticks and no longer
// at 3. A wait of exactly 24 hours goes on, and one more gives up, since the limit itself is still
// allowed. A nudgeCount of 1 permits another nudge and 2 leads to 'rest'. A cierreCount of 2 turns
// 'close' into 'verify', and a verifyCount of 1 turns that into 'finish'. The last row also shows
// that isWaiting does not hold back 'finish', which starts no turn.
test.each<[what: string, Partial<CardView>, Action | Park]>([
  ['that rests with the user', { card: { runState: 'idle' }, isAsking: true }, 'forget'],
  ['that stands in the done column', { isDone: true, isAsking: true }, 'end'],
  ['that Play is still bringing to a closed chat', { isDelivering: true, ...closed, hasHome: false }, 'leave'],
  ['whose agent has a question', { isAsking: true, isStopped: true }, 'ask'],
  ['whose agent left it unfinished', { isStalled: true, saysDone: true }, parked(LEFT_UNFINISHED)],
  ['whose agent was stopped', { isStopped: true, chat: 'working' }, parked(REASONS.stopped)],
  ['that may not go on by itself, but does', { ...failed, isAtWork: true }, 'leave'],
  ['whose work failed for good', failed, parked(REASONS.failed, false)],
  [
    'whose work was refused in words that it has',
    { card: { ...failed.card, revisarMotivo: 'Plan ended' } },
    parked('Plan ended', false),
  ],
  ["of the manager's whose work failed for good", { ...failed, isManagers: true }, parked(REASONS.failed, false)],
  ['without an agent', { isManagers: true, isDue: false }, 'joinGroup'],
  ['that has the manager, whose task never left', { isManagers: true, task: 'unsent' }, 'deliver'],
  ['whose new agent the board has forgotten', { isManagers: true, task: 'elsewhere' }, 'adopt'],

  ['before the chats are known', { ...closed, isInIndex: false, hasHome: false }, 'stall'],
  ['whose chat is being loaded', { panel: 'loading', loadTicks: 2, mayBuildHome: true }, 'awaitLoad'],
  ['whose chat never finishes loading', { panel: 'loading', loadTicks: 3, mayBuildHome: true }, 'buildHome'],
  ['whose chat no workspace has', { ...closed, hasHome: false }, parked(REASONS.closed)],
  ['whose chat was deleted', { isManagers: true, isAgentGone: true, loadTicks: 3 }, parked(REASONS.noAgent)],
  [
    'whose chat was deleted, and which was only dragged here',
    { card: { runState: 'idle' }, isAgentGone: true, isLeftAlone: true, loadTicks: 3 },
    parked(REASONS.noAgent),
  ],
  ['whose chat was deleted, and which rests elsewhere', { card: { runState: 'idle' }, isAgentGone: true }, 'forget'],
  [
    'whose chat was deleted, and which its user has put back',
    { card: { runState: 'idle', revisarMotivo: REASONS.noAgent }, isAgentGone: true, isLeftAlone: true },
    'forget',
  ],
  ['of a project, without an agent', { isManagers: true, isPlaced: true }, parked(LEFT_UNFINISHED)],
  ['of a project, on which the manager works', { isManagers: true, isPlaced: true, isAtWork: true }, 'leave'],
  ['of a project, before the chats are there', { isManagers: true, isPlaced: true, isDue: false }, 'leave'],
  ['while workspaces change', { ...closed, isRebuilding: true, mayBuildHome: true }, 'leave'],
  ['whose workspace was never opened', { ...closed, mayBuildHome: true }, 'buildHome'],
  ['whose agent is missing in view', { ...closed, isHomeMounted: true, mayBuildHome: true }, parked(REASONS.notOpened)],
  ['whose workspace cannot be opened', { ...closed, waited: 24 * HOUR }, 'awaitHome'],
  ['whose workspace could not be opened for a day', { ...closed, waited: 24 * HOUR + 1 }, 'giveUpHome'],

  ['whose task no chat has got', { task: 'unsent', chat: 'held' }, 'deliver'],
  ['whose task no chat has got so soon after the start', { task: 'unsent', isDue: false }, 'leave'],
  ['whose task waits behind a turn', { task: 'queued', chat: 'working' }, 'letWork'],
  ['whose task waits for nothing', { task: 'queued', isDue: false }, 'drain'],
  ['whose agent works', { chat: 'working' }, 'letWork'],
  ['whose agent has a draft of the user', { chat: 'held' }, 'hold'],
  ['whose agent has asked about something else', { isWaiting: true, isDue: false }, 'hold'],
  ['that rests', { isDue: false, isInterrupted: true }, 'pause'],

  ['whose task got no turn', { isUnanswered: true }, 'resume'],
  ['whose task never got a turn', { isUnanswered: true, ...spent({ nudgeCount: 2 }) }, 'rest'],
  ['whose turn failed', { isInterrupted: true, ...spent({ nudgeCount: 1 }) }, 'nudge'],
  ['whose turns fail', { isInterrupted: true, saysDone: true, ...spent({ nudgeCount: 2 }) }, 'rest'],
  ['that is said to be done', { saysDone: true, ...spent({ cierreCount: 1, nudgeCount: 2 }) }, 'close'],
  ['that is said to be done again and again', { saysDone: true, ...spent({ cierreCount: 2 }) }, 'verify'],
  ['that was left open', {}, 'verify'],
  ['that was left open for good', { isWaiting: true, ...spent({ verifyCount: 1 }) }, 'finish'],
])('A card %s', (_what, more, expected) => {
  // An empty row tests `ended` itself: its task is taken, its chat is free, it is due and nothing
  // has been counted yet, so it comes out as 'verify'. The comparison is by content, since a Park
  // is a new object each time.
  expect(decide({ ...ended, ...more })).toEqual(expected);
});

/**
 * A group that is known, due and free, with nothing spent, so that none of these holds a row back
 * unless the row says so.
 */
const group: GroupView = {
  isKnown: true,
  isDue: true,
  chat: 'free',
  isWaiting: false,
  isInterrupted: false,
  pushes: 0,
  rests: 0,
  hasUnverified: true,
};

// Pushes count only after a failed turn: 2 of them lead to 'rest' there, yet an unverified card
// still gets 'verify'. After 3 rests another one follows, and after 4 the group is given up. A
// question of the manager holds the group while a card is unverified, but not once all are
// verified, when 'finish' comes. A group that is not due is left alone even if its turn failed.
test.each<[what: string, Partial<GroupView>, GroupAction]>([
  ['seen for the first time', { isKnown: false }, 'meet'],
  ['that rests', { isDue: false, isInterrupted: true }, 'leave'],
  ['while the manager works', { chat: 'working' }, 'letWork'],
  ['while the user writes to the manager', { chat: 'held' }, 'hold'],
  ['while the manager has a question', { isWaiting: true }, 'hold'],
  ['with an unverified card', { pushes: 2 }, 'verify'],
  ['whose cards were all verified', { isWaiting: true, hasUnverified: false }, 'finish'],
  ['whose turn failed', { isInterrupted: true, pushes: 1 }, 'nudge'],
  ['whose turns fail', { isInterrupted: true, pushes: 2, rests: 3 }, 'rest'],
  ['whose turns fail for a day', { isInterrupted: true, pushes: 2, rests: 4 }, 'giveUp'],
])("The manager's cards, %s", (_what, more, expected) => {
  // The group's actions are plain strings, so identity is enough here.
  expect(decideGroup({ ...group, ...more })).toBe(expected);
});
