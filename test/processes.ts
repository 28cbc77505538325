import { readFileSync } from 'node:fs';
import { parseStat } from '../src/agents/main/processes/process-table.ts';
import { attempt } from '../src/base/answer.ts';

/** Empty when the process is gone. Linux only. */
export const procFile = (pid: number, name: string) =>
  attempt(() => readFileSync(`/proc/${pid}/${name}`, 'utf8')) ?? '';

/** A process that has ended but was not collected by its parent still has an id. */
export function isRunning(pid: number): boolean {
  const { state } = parseStat(procFile(pid, 'stat'));
  return Boolean(state) && state !== 'Z';
}
