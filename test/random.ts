/** The same numbers and choices for the same seed. */
export function randomFrom(seed: number) {
  let state = seed;

  /** A whole number from 0 to just below the limit. */
  function below(limit: number): number {
    state = (state + 0x9e3779b9) | 0;
    const mixed = Math.imul(state ^ (state >>> 16), 0x21f0aaad);
    const again = Math.imul(mixed ^ (mixed >>> 15), 0x735a2d97);
    return Math.floor((((again ^ (again >>> 15)) >>> 0) / 2 ** 32) * limit);
  }

  /** Nothing, of an empty list. */
  const pick = <T>(list: readonly T[]): T => list[below(list.length)] as T;

  return { below, pick };
}
