import type { Cancel, Clock } from '../../base/clock.ts';
import { waits } from './waits.ts';

export interface Patient {
  /** Settles when the page's thread is free. */
  ping(): Promise<unknown>;
  /** A page that waits for the main process is silent through no fault of its own. */
  isExcused(): boolean;
  unresponsive(): void;
  responsive(): void;
  hung(): void;
}

/** Chromium's own watch for hung pages is off while a debugger is attached. */
export function startHeartbeat(clock: Clock, patient: Patient): Cancel {
  let stopped = false;
  let cancel = clock.after(waits.heartbeat, beat);

  function giveUp(): void {
    if (patient.isExcused()) cancel = clock.after(waits.hung, giveUp);
    else patient.hung();
  }

  async function beat(): Promise<void> {
    let late = false;
    cancel = clock.after(waits.unresponsive, () => {
      late = true;
      cancel = clock.after(waits.hung, giveUp);
      patient.unresponsive();
    });
    await patient.ping().catch(() => {});
    if (stopped) return;
    cancel();
    cancel = clock.after(waits.heartbeat, beat);
    if (late) patient.responsive();
  }

  return () => {
    stopped = true;
    cancel();
  };
}
