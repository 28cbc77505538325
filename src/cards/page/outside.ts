import type { PageContext } from '../../bridge/page/index.ts';
import type { CardParts } from '../parts.ts';

/** Filled by `start`. */
export const outside = {} as PageContext & { cards: CardParts };
