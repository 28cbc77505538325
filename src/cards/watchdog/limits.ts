// What the watchdog spends, and how long it waits. What it may spend before a card is the user's: `board/lifecycle/budgets`.
import { DAY, HOUR, MINUTE } from '../../base/durations.ts';

/**
 * The time between two looks at the cards, and from the start to the first sweep over those that an earlier start gave
 * up.
 */
export const TICK = MINUTE;
export const FIRST_SWEEP = 5000;

/** The time from the first sight of a running card to the first thing that is done about it. */
export const KB_NUDGE_GRACE = 3 * MINUTE;

/** The pause after each action on a card, and after its agent was found occupied. */
export const KB_NUDGE_COOLDOWN = 5 * MINUTE;

/** Nudges between two rests. */
export const KB_NUDGE_CAP = 2;

const KB_NUDGE_DESCANSO = 30 * MINUTE;
const LONGEST_REST = 8 * HOUR;

/** The length of the n-th rest. */
export const restLength = (n: number) => Math.min(KB_NUDGE_DESCANSO * 4 ** (n - 1), LONGEST_REST);

/** How long nothing may be possible before that costs the card a rest. */
export const KB_STALL_MAX = 20 * MINUTE;

/** How long a card waits for the workspace of its agent. */
export const KB_ESPERA_WS_MAX = DAY;

/** Ticks that the agent's chat may take to come from another computer, or to load in its panel. */
export const LOAD_TICKS = 3;

/** The shortest time between two builds of one workspace. */
export const BUILD_LOCK = 5 * MINUTE;

/** The time from the n-th try to build a workspace to the next. */
export const buildSpacing = (n: number) => Math.min(BUILD_LOCK * 2 ** (n - 1), HOUR);
