import { attempt } from '../../base/answer.ts';
import type { Clock } from '../../base/clock.ts';

/** `work` follows each request soon, and never within `ms` of the time before. `outside` is read at the first request. */
export function paced(outside: { readonly clock: Clock }, ms: number, work: () => void): () => void {
  let isAsked = false;
  let last = Number.NEGATIVE_INFINITY;

  function run(): void {
    isAsked = false;
    last = outside.clock.monotonic();
    attempt(work);
  }

  return () => {
    if (isAsked) return;
    outside.clock.after(Math.max(0, last + ms - outside.clock.monotonic()), run);
    isAsked = true;
  };
}
