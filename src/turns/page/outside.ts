import type { PageContext } from '../../bridge/page/index.ts';
import type { Neighbours } from '../../conversations/page/index.ts';
import type { CardLines } from '../../outcome/ports.ts';
import type { ReplyOutcome } from '../../outcome/reply-outcome.ts';
import type { Parts } from '../runner/parts.ts';

export interface Ports extends Pick<Neighbours, 'board' | 'cards' | 'managerView' | 'share' | 'subtaskModel'> {
  cardLines: CardLines;
  outcome: ReplyOutcome;
}

/** Filled by `start`. */
export const outside = {} as PageContext & Ports & { runner: Parts };
