import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';

export type Ports = Pick<Neighbours, 'managerView' | 'share' | 'turns'>;

/** All that this feature needs of others. Filled by `start`. */
export const outside = {} as PageContext & Ports;
