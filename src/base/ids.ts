import type { Clock } from './clock.ts';

export function randomHex(bytes: number): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(bytes)), (n) => n.toString(16).padStart(2, '0')).join('');
}

export function randomBase36(length: number): string {
  return Array.from(crypto.getRandomValues(new Uint32Array(length)), (n) => (n % 36).toString(36)).join('');
}

/** The prefix, the time in base 36, and some random base-36 characters. */
export function timedId(clock: Clock, prefix: string, randomLength: number): string {
  return prefix + clock.now().toString(36) + randomBase36(randomLength);
}
