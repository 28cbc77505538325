import { fmtMsgTs, fullTimeOfSystem } from '../message-time.ts';

/** The first chat that opens would wait for its fonts and its calendar. */
export function warmUpWhenIdle(): void {
  requestIdleCallback(() => {
    for (const face of document.fonts) face.load().catch(() => {});
    fmtMsgTs(0, 0);
    fullTimeOfSystem(new Date(0));
  });
}
