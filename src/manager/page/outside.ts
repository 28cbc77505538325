import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';

/** What the manager is given from outside. Filled by `start`. */
export const outside = {} as PageContext & Neighbours;
