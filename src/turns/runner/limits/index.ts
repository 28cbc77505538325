import type { Limits, Parts } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';

export function createLimits(_ports: RunnerPorts, _parts: Parts): Limits {
  return {
    autoSwitchModel() {},
    postUsageNotice() {},
    houseAccountLine: () => '',
    isModelExhausted: () => false,
    unparkModel() {},
    parkCappedFromUsage() {},
    resumeTokenWaiters() {},
    clearTokenWaitFor() {},
    start() {},
  };
}
