import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';

export type Ports = Pick<Neighbours, 'managerView' | 'share' | 'turns'>;

/** Filled by `start`. */
export const outside = {} as PageContext & Ports;
