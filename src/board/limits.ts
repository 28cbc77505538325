import { HOUR } from '../base/durations.ts';
import { MiB } from '../base/sizes.ts';
import type { LayoutKeys } from '../workspaces/records.ts';

/** The write cap of the board and of the undo photos. A board with pictures in its cards passes 10 MB. */
export const KB_MAX = 64 * MiB;

/** The write cap of the layout. */
export const UI_MAX = 2 * MiB;

/** The only keys of a layout, in their stored order. */
export const UI_KEYS: readonly (keyof LayoutKeys)[] = ['workspaces', 'activeWorkspace', 'wsBorrados'];

/** How long a deleted card stays in the trash. */
export const TRASH_TTL_MS = 48 * HOUR;
