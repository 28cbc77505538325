import { attempt } from './answer.ts';

/** The value of a JSON text; undefined when there is no text or it does not parse. */
export function parseJson(text: string | null | undefined): unknown {
  return text ? attempt<unknown>(() => JSON.parse(text)) : undefined;
}

export function parseJsonList(text: string | null | undefined): unknown[] | undefined {
  const value = parseJson(text);
  return Array.isArray(value) ? value : undefined;
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The fields of a record whose values are texts, in their order. */
export function textEntries(record: object): [string, string][] {
  return Object.entries(record).filter(([, value]) => typeof value === 'string');
}
