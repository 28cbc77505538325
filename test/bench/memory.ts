import { readdirSync } from 'node:fs';
import { procFile } from '../processes.ts';

function treeOf(root: number): number[] {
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
