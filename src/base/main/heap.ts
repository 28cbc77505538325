import { setFlagsFromString } from 'node:v8';

/**
 * Has V8 tidy up in small steps, which nobody notices. Left alone, it lets the heap grow to four times its live size,
 * and every save of a long chat leaves a copy of it behind. Giving back half a gigabyte at once stops the loop for a
 * tenth of a second.
 */
export function keepHeapTight(): void {
  setFlagsFromString('--heap-growing-percent=30');
}
