import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import type { ShareBook } from '../share-book.ts';

/** What sharing is given from outside. Filled by `start`. */
export const outside = {} as PageContext & Neighbours & { book: ShareBook };
