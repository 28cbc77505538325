// When a limit lifts, as a CLI's own words tell it. It writes the time of this computer.
import { MINUTE } from '../../base/durations.ts';

const ANNOUNCED = /\b(?:try again at|regain access on|resets?(?: at)?)\s+([^."·()\r\n]*)/i;
const CLOCK_TIME = /(?<![\d:])([01]?\d|2[0-3])(?::([0-5]\d)(?::\d\d)?\s*(am|pm)?|\s*(am|pm))(?![\d:a-z])/i;
const DAY_OF_YEAR = /\b(jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]*\.? (\d{1,2})\b/i;
/** The words leave out the seconds, and the provider's clock is another one: such a time has come, not a day to go. */
const JUST_PASSED = 5 * MINUTE;
const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];

/** The date parser makes some day of 2001 out of nearly anything without a year, and refuses an ordinal or an "at". */
function fullDateIn(text: string): number {
  return (/\b\d{4}\b/.test(text) && Date.parse(text.replace(/(?<=\d)(?:st|nd|rd|th)\b| at\b/i, ''))) || 0;
}

/** The next such time; with a day, that day of this year or the next one. */
function nextTimeIn(text: string, now: number): number {
  const [, hour, minute = '0', ...halves] = CLOCK_TIME.exec(text) ?? [];
  if (!hour) return 0;
  const isAfternoon = halves.join('').toLowerCase() === 'pm';
  const hours = halves.some(Boolean) ? (Number(hour) % 12) + (isAfternoon ? 12 : 0) : Number(hour);
  const [, month, day] = DAY_OF_YEAR.exec(text) ?? [];
  const today = new Date(now);
  const from = (later: number) =>
    month
      ? new Date(today.getFullYear() + later, MONTHS.indexOf(month.toLowerCase()), Number(day), hours, Number(minute))
      : new Date(today.getFullYear(), today.getMonth(), today.getDate() + later, hours, Number(minute));
  return [from(0), from(1)].map(Number).find((time) => time >= now - JUST_PASSED) ?? 0;
}

/** When the limit lifts, in milliseconds since the epoch; 0 when the words do not tell. */
export function liftTimeIn(said: string, now: number): number {
  const text = ANNOUNCED.exec(said)?.[1] ?? '';
  return fullDateIn(text) || nextTimeIn(text, now);
}
