import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/panels/index.ts';

export type Ports = Pick<Neighbours, 'turns' | 'board' | 'cards' | 'managerView' | 'updates'>;

/** Filled by `start`. */
export const outside = {} as PageContext & Ports;
