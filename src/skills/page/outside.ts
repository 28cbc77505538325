import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';

/** Filled by `start`. */
export const outside = {} as PageContext & Pick<Neighbours, 'share'>;
