// Why the agent of a pass has not begun, as its turn tells.
import { raizDe } from '../../../agents/request-ids.ts';
import type { Loop } from '../../records.ts';
import { outside } from '../outside.ts';

/** By the turn's id. One that is stopped while it waits leaves its reason behind, and no other turn has that id. */
const reasons = new Map<string, string>();

export function followWaits(): void {
  outside.api.onProgress(({ reqId, waits }) => {
    if (waits) reasons.set(raizDe(reqId), waits);
    else if (waits === '') reasons.delete(raizDe(reqId));
  });
}

export function reasonToWait({ id, reqId }: Loop): string | undefined {
  // An agent that was cut goes on under its earlier id.
  const resumed = outside.loops.memories.of(id).pass?.reqId;
  return [reqId, resumed].map((turn) => reasons.get(raizDe(turn ?? ''))).find(Boolean);
}
