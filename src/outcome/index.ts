import { createChecks } from './checks/index.ts';
import { createCounting } from './counting/index.ts';
import { createDeliveries } from './delivery/index.ts';
import { createLines } from './lines/index.ts';
import type { OutcomeParts, OutcomePorts } from './ports.ts';
import type { ReplyOutcome } from './reply-outcome.ts';

export function createOutcome(ports: OutcomePorts, parts: OutcomeParts): ReplyOutcome {
  return {
    ...createCounting(ports, parts),
    ...createDeliveries(ports, parts),
    ...createChecks(ports),
    ...createLines(ports, parts),
  };
}
