// Another tool's data may hold anything in any field.
import { isRecord, parseJson } from '../../../base/json.ts';

export type Fields = Record<string, unknown>;

export const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

export const recordsOf = (list: unknown): Fields[] => (Array.isArray(list) ? list.filter(isRecord) : []);

/** No fields for anything but the JSON text of an object. */
export function parseFields(json: unknown): Fields {
  const value = parseJson(textOf(json));
  return isRecord(value) ? value : {};
}
