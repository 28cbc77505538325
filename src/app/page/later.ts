// What the page's start-up calls of features that are not built yet. A feature that lands deletes its lines.

import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';

const no = () => false;
const notStarted = (_context: PageContext) => {};

/** What of the neighbours is not there yet. */
type Later = Pick<Neighbours, 'updates'>;

export const later = {
  start: {
    updates: notStarted,
  },

  neighbours: {
    updates: { holdsInput: no },
  } satisfies Later,
};
