// The default model is the highest Opus known. Both halves use this rule, so they pick the same id from the same list.
import { recordOf } from '../base/json.ts';
import type { ModelId } from './records.ts';

/** The default while no list with an Opus has arrived. */
export const OPUS_RESPALDO: ModelId = 'claude-opus-5';

const DATE = /-\d{8}$/;

/** The version of an id of that family, most significant number first; null for any other id. */
export function componentesDe(id: unknown, familia?: string): number[] | null {
  const prefix = `claude-${familia && /^[a-z\d]+$/.test(familia) ? familia : 'opus'}-`;
  const undated = typeof id === 'string' ? id.replace(DATE, '') : '';
  if (!undated.startsWith(prefix)) return null;
  const version = undated.slice(prefix.length);
  if (/[^\d.-]/.test(version)) return null;
  return version.match(/\d+/g)?.map(Number) ?? null;
}

/** Compares two versions: positive when `a` is the higher one. A missing number counts as 0. */
export function compara(a: readonly number[], b: readonly number[]): number {
  for (let index = 0; index < Math.max(a.length, b.length); index++) {
    const difference = (a[index] ?? 0) - (b[index] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

/**
 * The highest model of the family among ids or records with an `id`. Of equal versions an undated id wins over a dated
 * one, else the earlier.
 */
export function mejorOpus<Fallback extends ModelId | null = null>(
  models: readonly unknown[] | null | undefined,
  respaldo?: Fallback,
  familia?: string,
): ModelId | Fallback {
  let best: { id: ModelId; version: number[] } | undefined;
  for (const model of Array.isArray(models) ? models : []) {
    const id: unknown = typeof model === 'string' ? model : recordOf(model).id;
    const version = componentesDe(id, familia);
    if (typeof id !== 'string' || !version) continue;
    const lead = best ? compara(version, best.version) || Number(DATE.test(best.id) && !DATE.test(id)) : 1;
    if (lead > 0) best = { id, version };
  }
  return best?.id ?? ((respaldo ?? null) as Fallback);
}
