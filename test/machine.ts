import { setPriority } from 'node:os';
import { join } from 'node:path';
import type { Machine } from '../src/base/main/services.ts';
import { GiB } from '../src/base/sizes.ts';

/** Room for three agents, however large or busy the real computer is. Its memory counters are files a test may write. */
export function testMachine(folder: string): Machine {
  return {
    cores: 8,
    totalMemory: 24 * GiB,
    memoryCounters: { proc: join(folder, 'proc'), sys: join(folder, 'cgroup') },
    kill: (pid, signal) => process.kill(pid, signal),
    setPriority,
  };
}
