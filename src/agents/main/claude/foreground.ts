// The CLI answers while work that it started in the background goes on, and answers again when that has ended. Only on
// the local platform is such work followed. Elsewhere an agent gets no way to start any, and waits for its commands.
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { Environment } from '../../../base/main/services.ts';

/** Tools that come back later, which the switch below leaves on. */
export const LATER_TOOLS = ['Monitor', 'ScheduleWakeup', 'CronCreate'];

/**
 * The time that commands have. With the switch, a command is killed at its time limit, where it would else have gone on
 * in the background. So these give a long build or test run the time that it had there.
 */
const LIMITS = { BASH_DEFAULT_TIMEOUT_MS: String(10 * MINUTE), BASH_MAX_TIMEOUT_MS: String(2 * HOUR) };

/**
 * What runs in the background all the same, such as a workflow, may take as long as it needs. By itself the CLI ends it
 * ten minutes after the agent's last word, and what it said then looks like the answer.
 */
export const UNTIL_DONE: Environment = { CLAUDE_CODE_PRINT_BG_WAIT_CEILING_MS: '0' };

/**
 * The environment of a CLI that starts nothing in the background. The user's own limits stand: the CLI takes the larger
 * of the two, so beside his longest, our default could outdo it.
 */
export const inForeground = (env: Environment): Environment => ({
  ...(env.BASH_MAX_TIMEOUT_MS ? {} : LIMITS),
  ...env,
  CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1',
});
