import { readFileSync } from 'node:fs';
import { attempt } from '../src/base/answer.ts';

/** Empty when the process is gone. Linux only. */
export const procFile = (pid: number, name: string) =>
  attempt(() => readFileSync(`/proc/${pid}/${name}`, 'utf8')) ?? '';

/** A process that has ended but was not collected by its parent still has an id, and no command line. */
export const isRunning = (pid: number) => procFile(pid, 'cmdline') !== '';
