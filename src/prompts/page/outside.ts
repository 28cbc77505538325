import type { PageContext } from '../../bridge/page/index.ts';

/** Filled by `start`. */
export const outside = {} as PageContext;
