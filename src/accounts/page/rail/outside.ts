import type { PageContext } from '../../../bridge/page/index.ts';
import type { KeyMovePorts } from './key-in-card.ts';

export interface RailPorts {
  board: KeyMovePorts['board'];
  /** Has every agent go back to the application's model. */
  resetAgentModels(): void;
}

/** Filled by `startRail`. */
export const outside = {} as PageContext & RailPorts;
