/*
 * Weighs memory in two ways. For a running program it goes through /proc from a root process down
 * to its descendants and adds up their shares. For this process it forces a garbage collection,
 * waits a moment and then counts heap and external memory.
 */
import { readdirSync } from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { MiB } from '../../src/base/sizes.ts';
import { procFile } from '../processes.ts';

function treeOf(root: number): number[] {
  // Names in /proc that are not numbers, such as "self", become NaN and drop out.
  const pids = readdirSync('/proc').map(Number).filter(Boolean);
  const parents = new Map(pids.map((pid) => [pid, Number(/^PPid:\s+(\d+)/m.exec(procFile(pid, 'status'))?.[1])]));
  const below = (parent: number): number[] => [
    parent,
    ...pids.filter((pid) => parents.get(pid) === parent).flatMap(below),
  ];
  return below(root);
}

/** Megabytes of a process and all its descendants, shared pages counted in proportion. Linux only. */
export function memoryOfTree(root: number): number {
  const kilobytes = treeOf(root).map((pid) => Number(/^Pss:\s+(\d+)/m.exec(procFile(pid, 'smaps_rollup'))?.[1] ?? 0));
  return kilobytes.reduce((sum, part) => sum + part) / 1024;
}

export async function collectGarbage(): Promise<void> {
  setFlagsFromString('--expose-gc');
  // The flag adds gc only to contexts made after it is set, hence the new one.
  runInNewContext('gc')();
  // Memory is given back a moment later.
  await pause(300);
}

export async function megabytesInUse(): Promise<number> {
  await collectGarbage();
  const { heapUsed, external } = process.memoryUsage();
  return (heapUsed + external) / MiB;
}
