// How long a pass rests that has failed, and what its loop tells of that.
import { MINUTE } from '../../base/durations.ts';
import { _trimWords } from '../../base/prose.ts';
import { nextTryText } from '../../chat/progress/next-try.ts';
import { isTokenLimit } from '../../turns/runner/failures/kinds.ts';
import { usageResetAt } from '../../turns/runner/limits/reset-time.ts';
import { waitOf } from '../live/tick.ts';
import type { KeptPass, Loop } from '../records.ts';
import type { Cause, Ending } from './endings.ts';

export const TRIES = 3;
/** So often may reviewers say nothing before an agent does the work anew. */
const REVIEWS = 2;
export const LONGEST_WAIT = 15 * MINUTE;
/** The rest of a loop without end while there is no connection. */
const SHORTEST_WAIT = MINUTE / 2;
const REASON_WORDS = 12;

/** What keeps agents from their work and passes by itself, and how long the pass rests for it. */
function hindranceIn({ error, offline }: Cause, loop: Loop, now: number): [name: string, wait: number] | undefined {
  if (isTokenLimit(error)) {
    const liftsAt = usageResetAt(error, now);
    return ['Límite de uso alcanzado', liftsAt ? Math.max(MINUTE, liftsAt - now) : LONGEST_WAIT];
  }
  if (!offline) return undefined;
  const wait = Math.min(waitOf({ ...loop, _fails: 0 }), LONGEST_WAIT);
  return ['Sin conexión', Math.max(wait, SHORTEST_WAIT)];
}

/** What comes after reviewers that have said nothing. */
function afterSilence({ unjudged = 0 }: KeptPass): Partial<KeptPass> {
  return { unjudged: unjudged + 1, step: unjudged + 1 < REVIEWS ? 'review' : 'work' };
}

export function afterFailure(
  loop: Loop,
  pass: KeptPass,
  ending: Ending,
  now: number,
): [rest: Partial<KeptPass>, told: Ending] {
  const { cause, changes } = ending;
  const hindrance = cause && hindranceIn(cause, loop, now);
  if (hindrance) {
    const [lastError, wait] = hindrance;
    const note = `${lastError}: ${nextTryText(wait, now)}, desde donde se quedó`;
    // No failure of the loop's own.
    return [{ wait }, { ...ending, note, changes: { ...changes, lastError, _fails: loop._fails }, saysAll: true }];
  }
  const rest = { tries: pass.tries + 1, ...(pass.step === 'review' && afterSilence(pass)) };
  if (rest.tries < TRIES) {
    const wait = Math.min(waitOf({ ...loop, ...changes }), LONGEST_WAIT);
    // What reviewers have rejected is told at once.
    return [{ ...rest, wait }, ending.saysAll ? ending : { ...ending, isUntold: true }];
  }
  const reason = _trimWords(changes.lastError || ending.note, REASON_WORDS).replace(/\.$/, '');
  const note = `Tres intentos fallidos: ${reason}. Cuando esté arreglado, «Run now» sigue desde donde se quedó`;
  return [
    { ...rest, wait: undefined },
    { ...ending, note, saysAll: true },
  ];
}
