import type { PageContext } from '../../../bridge/page/index.ts';
import type { Neighbours } from './neighbours.ts';

export type Ports = Neighbours;

/** All that this feature needs of others. Filled by `start`. */
export const outside = {} as PageContext & Ports;
