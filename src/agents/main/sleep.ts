/** How long the computer has slept. Written only by the two functions below, from the power events. */
export const sleepState = {
  /** When the current sleep began; 0 while awake. */
  _dormidoDesde: 0,
  /** Milliseconds of the sleeps that have ended since this process began. */
  _dormidoTotal: 0,
};

/** Milliseconds slept so far, the current sleep included. */
export function dormidoTotal(now: number): number {
  const { _dormidoDesde: since, _dormidoTotal: total } = sleepState;
  return since ? total + (now - since) : total;
}

export function noteSuspend(now: number): void {
  sleepState._dormidoDesde = now;
}

export function noteResume(now: number): void {
  sleepState._dormidoTotal = dormidoTotal(now);
  sleepState._dormidoDesde = 0;
}
