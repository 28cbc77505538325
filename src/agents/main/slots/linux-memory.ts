// How short of memory a Linux machine is, from the kernel's counters and the application's own control group.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import type { FileSystem, Machine } from '../../../base/main/services.ts';
import { CRITICAL, type MemoryReading, NORMAL, type PressureLevel, shareOf, WARNING, withSwap } from './levels.ts';

/** The shares of free memory below which the level rises. */
interface Thresholds {
  critical: number;
  warning: number;
}

const HOST: Thresholds = { critical: 0.03, warning: 0.1 };
/** Stricter: the application's own limit can be used up while the host still reads normal. */
const CONTROL_GROUP: Thresholds = { critical: 0.1, warning: 0.2 };

/** Linux leaves in the swap what nobody reads again, so a full one tells nothing while this share of memory is free. */
const ROOMY = 0.25;

/** Percent of the last ten seconds in which all tasks, or some, waited for memory. */
const FULL_STALL = 15;
const SOME_STALL = 10;

const CONTROL_GROUP_FILES = ['memory.max', 'memory.current', 'memory.stat', 'memory.pressure'];

const numberIn = (text: string, pattern: RegExp) => Number(pattern.exec(text)?.[1] ?? 0);

function levelOf(free: number, stalls: string, { critical, warning }: Thresholds): PressureLevel {
  if (free < critical || numberIn(stalls, /^full avg10=([\d.]+)/m) >= FULL_STALL) return CRITICAL;
  if (free < warning || numberIn(stalls, /^some avg10=([\d.]+)/m) >= SOME_STALL) return WARNING;
  return NORMAL;
}

function parseMemory(counters: string, stalls: string): MemoryReading {
  const lines = [...counters.matchAll(/^(\w+):[ \t]+(\d+) kB$/gm)];
  const kB: Record<string, number> = Object.fromEntries(lines.map(([, name, value]) => [name, Number(value)]));
  const { MemTotal, MemAvailable, SwapTotal = 0, SwapFree = 0 } = kB;
  if (!MemTotal || MemAvailable === undefined) throw new Error('Invalid Linux memory counters');
  const free = MemAvailable / MemTotal;
  const level = levelOf(free, stalls, HOST);
  const swap = shareOf(SwapTotal - SwapFree, SwapTotal);
  return { level: free < ROOMY ? withSwap(level, swap) : level, swap };
}

function parseCgroup(max = '', current = '', stat = '', stalls = ''): PressureLevel | undefined {
  const limit = Number(max);
  if (![max, current].every((text) => /^\d+$/.test(text.trim())) || limit === 0) return undefined;
  const workingSet = Number(current) - numberIn(stat, /^inactive_file (\d+)$/m);
  return levelOf(shareOf(limit - workingSet, limit), stalls, CONTROL_GROUP);
}

/** Reads the machine's counters. Rejects when the host's cannot be read. Everything else is optional. */
export async function readMemory(fs: FileSystem, { proc, sys }: Machine['memoryCounters']): Promise<MemoryReading> {
  const read = (...path: string[]) => fs.promises.readFile(join(...path), 'utf8');

  async function controlGroupLevel(): Promise<PressureLevel | undefined> {
    const path = /^0::(.+)$/m.exec(await read(proc, 'self', 'cgroup'))?.[1];
    if (!path || path === '/') return undefined;
    return parseCgroup(...(await Promise.all(CONTROL_GROUP_FILES.map((name) => read(sys, path, name)))));
  }

  const [counters, stalls = '', ownLevel = NORMAL] = await Promise.all([
    read(proc, 'meminfo'),
    attemptAsync(() => read(proc, 'pressure', 'memory')),
    attemptAsync(controlGroupLevel),
  ]);
  const host = parseMemory(counters, stalls);
  return ownLevel > host.level ? { ...host, level: ownLevel } : host;
}
