/*
 * Pauses the window's motion while the machine sleeps or its screen is locked, and notes when each
 * sleep begins and ends.
 */
import { noteResume, noteSuspend } from '../../agents/main/sleep.ts';
import type { MainContext } from '../../bridge/main/context.ts';
import { syncMotionState } from './window.ts';

/** How long the window needs after waking until it knows whether it is seen. */
const WAKING = 250;

export function followPowerEvents(context: MainContext): void {
  const { power } = context.shell;
  const { clock } = context.services;
  const pauseMotion = () => syncMotionState(context, false);
  // Without a second argument `syncMotionState` is not told to stop motion, unlike in the pause
  // above.
  const resumeMotion = () => clock.after(WAKING, () => syncMotionState(context));

  power.on('suspend', () => {
    noteSuspend(clock.now());
    pauseMotion();
  });
  power.on('resume', () => {
    // Noted at once, so the 250 ms of waiting do not count as sleep.
    noteResume(clock.now());
    resumeMotion();
  });
  power.on('lock-screen', pauseMotion);
  power.on('unlock-screen', resumeMotion);
}
