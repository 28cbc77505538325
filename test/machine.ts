import { setPriority } from 'node:os';
import { join } from 'node:path';
import type { Machine } from '../src/base/main/services.ts';
import { GiB } from '../src/base/sizes.ts';

/**
 * Room for three agents, however large or busy the real computer is. Its memory counters, and what leads to its owner's
 * Mac, are files that a test may make.
 */
export function testMachine(folder: string): Machine {
  return {
    cores: 8,
    totalMemory: 24 * GiB,
    memoryCounters: { proc: join(folder, 'proc'), sys: join(folder, 'cgroup') },
    ownersMac: {
      managedTools: join(folder, 'managed-mcp.json'),
      orders: join(folder, 'zuv-engine'),
      cancelSocket: join(folder, 'connector.sock'),
      fileSocket: join(folder, 'connector.sock'),
    },
    kill: (pid, signal) => process.kill(pid, signal),
    setPriority,
  };
}
