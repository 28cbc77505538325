// Messages are plain JSON data, whose texts are long and never change.
import type { Fields } from '../../base/json.ts';

/** Whether both have the same JSON text, so that the order of keys counts. Plain loops: it meets every field. */
export function serializeAlike(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (!a || !b || typeof a !== 'object' || typeof b !== 'object') return false;
  if (Array.isArray(a) || Array.isArray(b)) {
    if (!Array.isArray(a) || !Array.isArray(b) || a.length !== b.length) return false;
    for (let at = 0; at < a.length; at++) if (!serializeAlike(a[at], b[at])) return false;
    return true;
  }
  const keys = Object.keys(b);
  let at = 0;
  for (const key in a) {
    if (key !== keys[at++] || !serializeAlike((a as Fields)[key], (b as Fields)[key])) return false;
  }
  return at === keys.length;
}

/** Copies data, but shares its texts, so that copying a long chat takes little time and memory. */
export function copyOfData<Data>(data: Data): Data {
  if (typeof data !== 'object' || data === null) return data;
  if (Array.isArray(data)) return data.map(copyOfData) as Data;
  const copy = { ...data };
  for (const key in copy) if (typeof copy[key] === 'object') copy[key] = copyOfData(copy[key]);
  return copy;
}
