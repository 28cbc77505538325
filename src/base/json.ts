import { attempt } from './answer.ts';

/** The value of a JSON text; undefined when there is no text or it does not parse. */
export function parseJson(text: string | null | undefined): unknown {
  return text ? attempt<unknown>(() => JSON.parse(text)) : undefined;
}

export function parseJsonList(text: string | null | undefined): unknown[] | undefined {
  const value = parseJson(text);
  return Array.isArray(value) ? value : undefined;
}

export type Fields = Record<string, unknown>;

export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** No fields for anything but a record. */
export function recordOf(value: unknown): Fields {
  return isRecord(value) ? value : {};
}

/** The records among the entries of a list. */
export function recordsOf(list: unknown): Fields[] {
  return Array.isArray(list) ? list.filter(isRecord) : [];
}

/** The fields of a record whose values are texts, in their order. */
export function textEntries(record: object): [string, string][] {
  return Object.entries(record).filter(([, value]) => typeof value === 'string');
}
