import type { PageContext } from '../../bridge/page/index.ts';
import type { Phones } from '../phones.ts';

/** What the window is given from outside. Filled by `start`. */
export const outside = {} as PageContext & { phones: Phones };
