import { spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { constants } from 'node:os';
import { resolve } from 'node:path';
import { createInterface } from 'node:readline';

/** Plays the orders of a plan: `node HOST program plan`. */
export const HOST = resolve('test/crash/host.cjs');

export interface Ending {
  killed: boolean;
  /** What the process wrote to its standard error. */
  errors: string;
}

export interface Starter {
  run(plan: string): Promise<Ending>;
  close(): void;
}

const LOOP = 'while IFS= read -r plan; do "$0" "$1" "$2" "$plan" >/dev/null 2>"$plan.errors"; echo $?; done';

/**
 * Starts one process after the other, through a shell: a fork takes the longer, the more memory the forking process
 * has, and a test has so much that it would take as long as the act.
 */
export function openStarter(program: string): Starter {
  const shell = spawn('/bin/sh', ['-c', LOOP, process.execPath, HOST, program], {
    env: {},
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const codes = createInterface(shell.stdout)[Symbol.asyncIterator]();
  return {
    async run(plan) {
      shell.stdin.write(`${plan}\n`);
      const { value: code } = await codes.next();
      return {
        killed: Number(code) === 128 + constants.signals.SIGKILL,
        errors: readFileSync(`${plan}.errors`, 'utf8'),
      };
    },
    close: () => void shell.stdin.end(),
  };
}
