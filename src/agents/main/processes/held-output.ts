// A program's output closes with it, unless something that it started holds the pipes, for hours it may be. So once the
// program has exited, only what it left in them is waited for.
import type { ChildProcess } from 'node:child_process';
import type { Socket } from 'node:net';
import type { Clock } from '../../../base/clock.ts';
import { waits } from '../../waits.ts';

const QUIET_LOOKS = 4;
/** The most looks. What comes later is no longer the program's: pipes hold little, and each look has them read. */
const LOOKS_MAX = 40;

/** Calls `readOut` when the child has exited and has been heard to the end, and its pipes are open all the same. */
export function whenOutputIsHeld(clock: Clock, child: ChildProcess, readOut: () => void): void {
  const heard = () =>
    [child.stdout, child.stderr].reduce((sum, pipe) => sum + ((pipe as Socket | null)?.bytesRead ?? 0), 0);

  child.once('exit', () => {
    let before = heard();
    let quiet = 0;
    let looks = 0;
    const cancel = clock.every(waits.heldOutputLook, () => {
      const now = heard();
      quiet = now === before ? quiet + 1 : 0;
      before = now;
      looks += 1;
      if (quiet < QUIET_LOOKS && looks < LOOKS_MAX) return;
      cancel();
      readOut();
    });
    child.once('close', cancel);
  });
}
