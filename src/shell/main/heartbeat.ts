import type { Cancel, Clock } from '../../base/clock.ts';
import { waits } from './waits.ts';

export interface Patient {
  /** Settles when the page's thread is free. */
  ping(): Promise<unknown>;
  /** Whether the page waits for the main process, and so is silent through no fault of its own. */
  isExcused(): boolean;
  unresponsive(): void;
  responsive(): void;
  /** How long after `unresponsive` the page counts as hung, when it is not the usual time. */
  hungAfter?: number;
  hung(): void;
}

/**
 * Asks the page now and then whether it lives: Chromium's own watch for hung pages is off while a debugger is attached.
 */
export function startHeartbeat(clock: Clock, patient: Patient): Cancel {
  let stopped = false;
  let cancel = clock.after(waits.heartbeat, beat);

  async function beat(): Promise<void> {
    const excusedUntil = clock.monotonic() + waits.blockingCall;
    let late = false;

    function afterSilence(ms: number, act: () => void): void {
      cancel = clock.after(ms, () => {
        if (patient.isExcused() && clock.monotonic() < excusedUntil) afterSilence(ms, act);
        else act();
      });
    }

    afterSilence(waits.unresponsive, () => {
      late = true;
      afterSilence(patient.hungAfter ?? waits.hung, patient.hung);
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
