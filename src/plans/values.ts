// Plans come from disk and reports from a model, so a field may hold anything, even what cannot be converted.
import { attempt } from '../base/answer.ts';

export function asText(value: unknown): string {
  return attempt(() => String(value ?? '')) ?? '';
}

export function limpia(value: unknown, limit = Number.POSITIVE_INFINITY): string {
  return asText(value).replace(/\s+/g, ' ').trim().slice(0, limit);
}

/** The value as a count; 0 when it cannot be read as one. */
export function entero(value: unknown): number {
  const count = Math.floor(attempt(() => Number(value)) ?? 0);
  return Number.isFinite(count) && count > 0 ? count : 0;
}
