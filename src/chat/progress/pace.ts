/** What a turn is expected to take. */
export interface Pace {
  /** In ms. */
  dur: number;
  steps: number;
}

/**
 * Holds for a run until its task text is known.
 */
export const UNSIZED: Pace = { dur: 360_000, steps: 8 };
const SMALL: Pace = { dur: 90_000, steps: 4 };
const MEDIUM: Pace = { dur: 360_000, steps: 10 };
export const LARGE: Pace = { dur: 900_000, steps: 24 };

/**
 * `migrat` has no word end, so "migrations" counts, while "latest" and "builds" do not.
 */
const LARGE_WORDS =
  /\b(?:audit|build|test|refactor|debug|implement|deploy|rewrite|overhaul|entire|comprehensive|every file|all files|multi-step|step by step)\b|\bmigrat/i;
const SMALL_WORDS = /\b(?:rename|typo|one line|small tweak|quick|change the text|fix a? ?color)\b/i;

export function paceOf(task: string): Pace {
  // Large is settled before small, so "Quick: AUDIT it" is large.
  if (task.length > 1200 || LARGE_WORDS.test(task)) return LARGE;
  // Splitting at n fences gives n + 1 pieces, and two fences make a block. An open one counts as
  // half.
  const blocks = (task.split('```').length - 1) / 2;
  if (blocks >= 2) return LARGE;
  return SMALL_WORDS.test(task) || (task.length < 240 && blocks === 0) ? SMALL : MEDIUM;
}
