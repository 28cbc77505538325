import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import type { Parts } from '../runner/parts.ts';
import type { RunnerPorts } from '../runner/ports.ts';

type AroundPanels = Pick<
  Neighbours,
  'board' | 'cards' | 'loops' | 'managerView' | 'share' | 'subtaskModel' | 'telegram'
>;
type AroundTurns = Pick<RunnerPorts, 'cardClaims' | 'cardLines' | 'directives' | 'rules' | 'runSubtask'>;

export interface Ports extends AroundPanels, AroundTurns {}

/** What the start hands over to this folder. */
export const outside = {} as PageContext & Ports & { runner: Parts };
