// What a reply says of its own task, the line below it, and the turn that follows.
import type { OutcomeParts, OutcomePorts } from '../ports.ts';
import type { Lines } from '../reply-outcome.ts';
import { createCommit } from './commit.ts';
import { createLongTask } from './long-task.ts';
import { createProgress } from './progress.ts';
import { applySummaryDirective } from './summary.ts';

export function createLines(ports: OutcomePorts, parts: OutcomeParts): Lines {
  return {
    aplicaProgreso: createProgress(ports),
    applySummaryDirective,
    commitActions: createCommit(ports),
    continuaTareaLarga: createLongTask(ports, parts),
  };
}
