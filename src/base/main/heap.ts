import { setFlagsFromString } from 'node:v8';

/**
 * Left alone, V8 lets the heap grow to four times its live size, and every save of a long chat leaves a copy of it
 * behind. Giving back half a gigabyte at once stops the loop for a tenth of a second; in small steps nobody notices.
 */
export function keepHeapTight(): void {
  setFlagsFromString('--heap-growing-percent=30');
}
