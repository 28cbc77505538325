import type { Parts, Queue } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { createCommit } from './commit.ts';
import { createDrain } from './drain.ts';
import { createBatchReturn } from './old-batch.ts';
import { createSending } from './send.ts';
import { createWaiting } from './waiting.ts';

export function createQueue(ports: RunnerPorts, parts: Parts): Queue {
  return {
    ...createSending(ports, parts),
    ...createDrain(ports, parts),
    ...createWaiting(ports, parts),
    panelQueueCommitToHistory: createCommit(ports, parts),
    devuelveLoteViejo: createBatchReturn(ports, parts),
  };
}
