// The CLI answers while work that it started in the background goes on, and answers again when that has ended. Only on
// the local platform is such work followed. Elsewhere an agent gets no way to start any, and waits for its commands.
import { HOUR, MINUTE } from '../../../base/durations.ts';
import type { Environment } from '../../../base/main/services.ts';

/** Tools that come back later, which the switch below leaves on. */
export const LATER_TOOLS = 'Monitor,ScheduleWakeup,CronCreate';

/**
 * With the switch, a command is killed at its time limit, where it would else have gone on in the background. So the
 * limits give a long build or test run the time that it had there, unless the user has set them himself.
 */
export const inForeground = (env: Environment): Environment => ({
  BASH_DEFAULT_TIMEOUT_MS: String(10 * MINUTE),
  BASH_MAX_TIMEOUT_MS: String(2 * HOUR),
  ...env,
  CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1',
});
