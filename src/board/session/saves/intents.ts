// What a send says it is for, when it takes over from another.
import type { WriteIntent } from '../answer.ts';

type Intent = WriteIntent | null;

export const isOrdinary = (intent: Intent) => intent === null || intent === 'tick';

/** What a send says when it is tried again later: the leave to empty the board, or to exceed its cap, is given once. */
export function kbIntentoReintento(intent: Intent): Intent {
  if (intent === 'tick') return null;
  return intent === 'delete' || intent === 'purge' ? 'retry' : intent;
}

/** What a timer is for that an ordinary save arms again. */
export function inherited(pending: Intent, hasCards: boolean): Intent {
  return pending === 'migrate' || (pending === 'undo' && !hasCards) ? pending : null;
}

/** What a send is for that comes before the one that was due. */
export function overtaking(pending: Intent, intent: Intent): Intent {
  if (intent === 'delete' || intent === 'undo') return intent;
  if (pending === 'undo' || pending === 'migrate') return pending;
  return pending && (intent === 'flush' || intent === 'restart') ? pending : intent;
}
