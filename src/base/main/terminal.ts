import { closeSync, openSync } from 'node:fs';

/** Lets go of the terminal. At its very end Node sets that back, and aborts when it has closed. */
function leaveTerminal(): void {
  for (const stream of [0, 1, 2]) {
    closeSync(stream);
    openSync('/dev/null', 'r+');
  }
}

/** Has this process work on when nobody takes its output: its terminal has closed, or the disk under it is full. */
export function outliveOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  process.on('SIGHUP', () => {}).once('SIGHUP', () => process.once('exit', leaveTerminal));
}
