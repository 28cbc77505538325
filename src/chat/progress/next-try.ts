// When a task that rests is tried again.
import { HOUR, MINUTE } from '../../base/durations.ts';

const TIME = { hour: '2-digit', minute: '2-digit' } as const;
const DAY_AND_TIME = { day: 'numeric', month: 'short', ...TIME } as const;

export function nextTryText(ms: number, now: number): string {
  if (ms <= MINUTE) return 'reintento en unos segundos';
  if (ms < HOUR) return `reintento en ${Math.ceil(ms / MINUTE)} min`;
  const date = new Date(now + ms);
  const isToday = date.toDateString() === new Date(now).toDateString();
  return isToday
    ? `reintento a las ${date.toLocaleTimeString('es-ES', TIME)}`
    : `reintento el ${date.toLocaleString('es-ES', DAY_AND_TIME)}`;
}

/** How long the text of `nextTryText` holds: only whole minutes show. */
export const nextTryHolds = (ms: number): number => (ms > MINUTE && ms % MINUTE) || MINUTE;
