export interface Figure {
  name: string;
  unit: string;
  value: number;
  /** The same thing done bare, measured in the same run. */
  yardstick: { name: string; value: number };
  /** The most that the figure should be, as a multiple of the yardstick. */
  aim?: number;
}

/** A time that has a limit of its own. */
export function besideLimit(name: string, value: number, limit: number): Figure {
  return { name, unit: 'ms', value, yardstick: { name: 'limit', value: limit }, aim: 1 };
}

export function median(values: number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
}

export function describe({ name, unit, value, yardstick, aim }: Figure): string {
  const amount = (number: number) => `${number.toFixed(number < 10 ? 2 : 0)} ${unit}`.padStart(9);
  const ratio = value / yardstick.value;
  const verdict = aim === undefined ? '' : `  aim ${aim}×: ${ratio <= aim ? 'met' : 'MISSED'}`;
  return `${name.padEnd(34)}${amount(value)}   ${yardstick.name.padEnd(22)}${amount(yardstick.value)}   ${ratio.toFixed(2)}×${verdict}`;
}
