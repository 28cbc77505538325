// What of the turn's counted work is done.
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import type { Counting } from '../reply-outcome.ts';
import { createAdvance } from './advance.ts';
import { createReportContext } from './report-context.ts';
import { createStop } from './stop.ts';
import { createCompletion } from './turn-completion.ts';

/**
 * Every function gets the same parts, so all four work on the same tasks. The one that tells
 * whether the turn advanced takes no ports: the completion and the tasks are enough for it.
 */
export function createCounting(ports: OutcomePorts, parts: OutcomeParts): Counting {
  return {
    completionForTurn: createCompletion(ports, parts),
    countedTurnAdvanced: createAdvance(parts),
    stopCountedContinuation: createStop(ports, parts),
    completionReportContext: createReportContext(ports, parts),
  };
}
