import { KiB } from '../../../base/sizes.ts';

const FIRST_MAX = 100;
const FIRST_LENGTH_MAX = 128 * KiB;
const LAST_MAX = 3;

/** A stream's failures. Of an endless run of them it keeps how it began and how it ended. */
export interface ErrorEvents {
  add(failure: string): void;
  kept(): { eventosError: string[]; errorsLost: boolean };
}

export function createErrorEvents(): ErrorEvents {
  const first: string[] = [];
  const last: string[] = [];
  let firstLength = 0;
  let errorsLost = false;

  return {
    add(failure) {
      if (first.length < FIRST_MAX && firstLength < FIRST_LENGTH_MAX) {
        first.push(failure);
        firstLength += failure.length;
        return;
      }
      if (last.push(failure) <= LAST_MAX) return;
      const dropped = last.shift() ?? '';
      errorsLost ||= !last.includes(dropped) && !first.includes(dropped);
    },
    kept: () => ({ eventosError: [...first, ...last], errorsLost }),
  };
}
