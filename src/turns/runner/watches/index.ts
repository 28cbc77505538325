// What nobody would notice from inside a turn: that it was lost, that it hangs, that nothing goes on with its task.
import { waits } from '../../waits.ts';
import type { Parts, Watches } from '../parts.ts';
import type { RunnerPorts } from '../ports.ts';
import { createJumpWatch } from './jumps.ts';
import { createLostWatch } from './lost.ts';
import { createSafetyNet } from './safety-net.ts';
import { createSettling } from './settling.ts';
import { createSleep } from './sleep.ts';
import { createStuckWatch } from './stuck.ts';

export function createWatches(ports: RunnerPorts, parts: Parts): Watches {
  const { isSettled, forceSettleZombie } = createSettling(ports, parts);
  const sleep = createSleep(ports, parts);
  // The first one decides which times the others may trust.
  const looks = [
    createJumpWatch(ports),
    createLostWatch(ports, forceSettleZombie),
    createSafetyNet(ports, parts),
    createStuckWatch(ports),
  ];

  return {
    isSettled,
    sleepWhenIdle: sleep.arm,
    start() {
      ports.clock.every(waits.turnWatch, () => {
        for (const look of looks) void look();
      });
      ports.clock.every(waits.sleepWatch, sleep.look);
    },
  };
}
