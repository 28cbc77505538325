import { HOUR } from '../base/durations.ts';

/** How long a deleted card stays in the trash. */
export const TRASH_TTL_MS = 48 * HOUR;
