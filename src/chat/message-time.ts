import { attempt } from '../base/answer.ts';
import { DAY } from '../base/durations.ts';

/** Formats dates. Making a formatter costs as much as a hundred uses of it, so each is made once, at its first use. */
function formatter(locale: string | undefined, options: Intl.DateTimeFormatOptions): (date: Date) => string {
  let made: Intl.DateTimeFormat | undefined;
  return (date) => {
    made ??= new Intl.DateTimeFormat(locale, options);
    return made.format(date);
  };
}

const IN_FULL: Intl.DateTimeFormatOptions = {
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: 'numeric',
  minute: 'numeric',
  second: 'numeric',
};

export const fullTimeInSpanish = formatter('es-ES', IN_FULL);
export const fullTimeOfSystem = formatter(undefined, IN_FULL);

const hourOf = formatter('es-ES', { hour: '2-digit', minute: '2-digit' });
const dayOf = formatter('es-ES', { day: 'numeric', month: 'short' });
const dayAndYearOf = formatter('es-ES', { day: 'numeric', month: 'short', year: 'numeric' });

function labelOf(date: Date, now: number): string {
  if (now - date.getTime() < DAY) return hourOf(date);
  const thisYear = date.getFullYear() === new Date(now).getFullYear();
  return `${thisYear ? dayOf(date) : dayAndYearOf(date)}, ${hourOf(date)}`;
}

/** A message's time, as short as its age allows; empty when it makes no valid date. */
export function fmtMsgTs(ts: number, now: number): string {
  return attempt(() => labelOf(new Date(ts), now)) ?? '';
}
