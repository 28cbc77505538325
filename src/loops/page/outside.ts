import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import type { LoopParts } from '../parts.ts';

export type Ports = Pick<Neighbours, 'managerView' | 'turnContext' | 'turns' | 'web'> & { rulesTail(): string };

/** Filled by `start`. */
export const outside = {} as PageContext & Ports & { loops: LoopParts };
