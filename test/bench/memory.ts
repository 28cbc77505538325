import { readdirSync, readFileSync } from 'node:fs';
import { attempt } from '../../src/base/answer.ts';

const procFile = (pid: number, name: string) => attempt(() => readFileSync(`/proc/${pid}/${name}`, 'utf8')) ?? '';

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
