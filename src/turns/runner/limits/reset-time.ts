// When a limit lifts, by the words that tell of it.
import { liftTimeIn } from '../../../accounts/failures/lift-time.ts';
import { DAY, HOUR, MINUTE } from '../../../base/durations.ts';

const IN_ENGLISH = /resets?\s+in\s+(?:(\d+)\s*(?:hours?|hr?))?\s*(?:(\d+)\s*m)?/i;
const IN_SPANISH =
  /(?:se restablece|reinicia|vuelve)\s+en\s+(?:(\d+)\s*(?:d[ií]as?|d))?\s*(?:(\d+)\s*(?:horas?|h))?\s*(?:(\d+)\s*m)?/i;
const IN_DAYS = /resets?\s+in\s+(\d+)\s*d/i;

/** Adds up days, hours and minutes as they were found, in milliseconds; null when none was. */
function spanOf(found: (string | undefined)[]): number | null {
  const [days = 0, hours = 0, minutes = 0] = found.map((figure) => Number(figure ?? 0));
  return found.some(Boolean) ? days * DAY + hours * HOUR + minutes * MINUTE : null;
}

/** The milliseconds until then, for words such as "resets in 3 h 20 min"; null when they tell none. */
export function parseResetMs(text: string): number | null {
  const [, hours, minutes] = IN_ENGLISH.exec(text) ?? [];
  const [, ...inSpanish] = IN_SPANISH.exec(text) ?? [];
  return spanOf([undefined, hours, minutes]) ?? spanOf(inSpanish) ?? spanOf([IN_DAYS.exec(text)?.[1]]);
}

/**
 * How long until the limit of a failed turn lifts. Codex tells a time of day, and a night of short tries would end in
 * none. Null when nothing tells.
 */
export function liftsIn(text: string, now: number): number | null {
  const time = liftTimeIn(text, now);
  return parseResetMs(text) ?? (time ? Math.max(0, time - now) : null);
}

/** Finds a day of the week, with a group for each, Sunday first. */
const WEEKDAYS = /\b(?:(dom|sun)|(lun|mon)|(mar|tue)|(mi[eé]|wed)|(jue|thu)|(vie|fri)|(s[aá]b|sat))[a-zé]*\.?,?\s*/i;
const CLOCK = /(?<![\d:])(\d{1,2}):(\d{2})(?![\d:])/;
const DAY_AND_CLOCK = new RegExp(WEEKDAYS.source + CLOCK.source, 'i');

/**
 * How long a time of day counts as just passed. A clock that is wrong by an hour must not put the limit off by a day or
 * a week.
 */
const JUST_PASSED = 2 * HOUR;
/** The longest that a limit lasts. Words that say more were misread. */
const FURTHEST = 8 * DAY;

/** The next such time of day, on that day of the week if one is given; 0 when it has just passed. */
function nextTime(now: number, clock: string[], weekday?: number): number {
  const [hours = 0, minutes = 0] = clock.map(Number);
  if (hours > 23 || minutes > 59) return 0;
  const today = new Date(now);
  const days = weekday === undefined ? 0 : (weekday - today.getDay() + 7) % 7;
  const from = (later: number) =>
    new Date(today.getFullYear(), today.getMonth(), today.getDate() + later, hours, minutes).getTime();
  const first = from(days);
  if (first > now) return first;
  return now - first < JUST_PASSED ? 0 : from(weekday === undefined ? 1 : 7);
}

function clockTimeIn(text: string, now: number): number {
  const [, ...found] = DAY_AND_CLOCK.exec(text) ?? [];
  if (found.length > 0) return nextTime(now, found.slice(7), found.findIndex(Boolean));
  const [, ...clock] = CLOCK.exec(text) ?? [];
  return liftTimeIn(text, now) || (clock.length > 0 ? nextTime(now, clock) : 0);
}

/** When the limit lifts, in milliseconds since the epoch; 0 when the words do not tell. */
export function usageResetAt(text: string, now: number): number {
  const span = parseResetMs(text);
  if (span) return now + span;
  const time = clockTimeIn(text, now);
  return time > now && time - now < FURTHEST ? time : 0;
}
