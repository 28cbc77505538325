export interface Figure {
  name: string;
  unit: string;
  value: number;
  /** The same thing done bare, measured in the same run. */
  yardstick: { name: string; value: number };
  /** The most that the figure should be, as a multiple of the yardstick. */
  aim?: number;
  /** The same as a difference, in the figure's unit. */
  aimAbove?: number;
  /** The most that the figure should be, whatever the yardstick. */
  limit?: number;
}

/** A value that has a limit of its own. */
export function besideLimit(name: string, value: number, limit: number, unit = 'ms'): Figure {
  return { name, unit, value, yardstick: { name: 'limit', value: limit }, aim: 1 };
}

export function percentile(values: number[], percent: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor((values.length * percent) / 100)] ?? Number.NaN;
}

export const median = (values: number[]): number => percentile(values, 50);

function verdictOn({ unit, value, yardstick, aim, aimAbove, limit }: Figure): string {
  const judged = (goal: string, most: number) => `  aim ${goal}: ${value <= most ? 'met' : 'MISSED'}`;
  if (limit !== undefined) return judged(`${limit} ${unit}`, limit);
  if (aimAbove !== undefined) return judged(`+${aimAbove} ${unit}`, yardstick.value + aimAbove);
  return aim === undefined ? '' : judged(`${aim}×`, yardstick.value * aim);
}

export function describe(figure: Figure): string {
  const { name, unit, value, yardstick } = figure;
  const amount = (number: number) => `${number.toFixed(number < 10 ? 2 : 0)} ${unit}`.padStart(9);
  const ratio = value / yardstick.value;
  return `${name.padEnd(34)}${amount(value)}   ${yardstick.name.padEnd(22)}${amount(yardstick.value)}   ${ratio.toFixed(2)}×${verdictOn(figure)}`;
}

/** How long the work takes, and the longest that a timer had to wait for it. */
export async function measure(work: () => unknown): Promise<{ time: number; standstill: number }> {
  const start = performance.now();
  let last = start;
  let standstill = 0;
  function tick(): void {
    const now = performance.now();
    standstill = Math.max(standstill, now - last);
    last = now;
  }
  const timer = setInterval(tick, 1);
  await work();
  clearInterval(timer);
  tick();
  return { time: last - start, standstill };
}
