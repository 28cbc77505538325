import { appendFileSync, mkdirSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';

export const STDOUT = 1;
export const STDERR = 2;

const KILLED_BY_BROKEN_PIPE = 141;

/** Blocks until the reader took everything: an exit or a kill right afterwards loses nothing, a flood needs no memory. */
export function write(output: typeof STDOUT | typeof STDERR, data: string | Buffer): void {
  const bytes = typeof data === 'string' ? Buffer.from(data) : data;
  for (let done = 0; done < bytes.length; ) {
    try {
      done += writeSync(output, bytes, done);
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== 'EAGAIN') process.exit(KILLED_BY_BROKEN_PIPE);
    }
  }
}

export const jsonLines = (...values: object[]) => values.map((value) => `${JSON.stringify(value)}\n`).join('');

/** Adds to a transcript or a rollout. */
export function appendToLog(file: string, ...entries: object[]): void {
  const timestamp = new Date().toISOString();
  mkdirSync(dirname(file), { recursive: true });
  appendFileSync(file, jsonLines(...entries.map((entry) => ({ timestamp, ...entry }))));
}
