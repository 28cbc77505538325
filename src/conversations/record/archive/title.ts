/*
 * Names a part of a chat after its days, from the smallest to the largest finite `ts`, whatever
 * the order of its messages.
 */
import type { ChatMessage } from '../../records.ts';

const DAY: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short', year: 'numeric' };

/** Whose chat it was, and of which days. */
export function titleOfPart(chat: string, messages: readonly ChatMessage[]): string {
  const times = messages.flatMap(({ ts }) => (Number.isFinite(ts) ? (ts as number) : []));
  // Without any time there is no range, and `formatRange` would throw on undefined.
  if (times.length === 0) return `${chat} (anterior)`;
  const [first, last] = times.reduce(([from, to], ts) => [Math.min(from, ts), Math.max(to, ts)], [
    times[0],
    times[0],
  ] as [number, number]);
  return `${chat}, ${new Intl.DateTimeFormat('es', DAY).formatRange(first, last)}`;
}
