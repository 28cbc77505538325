import { closeSync, openSync } from 'node:fs';

/** At its very end Node sets the terminal back, and aborts when that one has closed. */
function leaveTerminal(): void {
  for (const stream of [0, 1, 2]) {
    closeSync(stream);
    openSync('/dev/null', 'r+');
  }
}

/** This process works on when nobody takes its output any more: its terminal has closed, or the disk under it is full. */
export function outliveOutput(): void {
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  process.on('SIGHUP', () => {}).once('SIGHUP', () => process.once('exit', leaveTerminal));
}
