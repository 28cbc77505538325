import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';

export type Ports = Pick<Neighbours, 'telegram' | 'updates'>;

/** What the settings are given from outside. Filled by `start`. */
export const outside = {} as PageContext & Ports;
