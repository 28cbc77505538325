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

/** The value as a record; without fields when it is none. */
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

/** The other way in which a JSON text may write this sign. */
export const escaped = (sign: string) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`;

/** The value as a text; empty when it is none. */
export function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** A finite number, also one written as text; 0 for anything else. */
export function numberOf(value: unknown): number {
  const number = typeof value === 'string' ? Number(value) : value;
  return typeof number === 'number' && Number.isFinite(number) ? number : 0;
}

/** The first of the values that is a text and not empty; else the empty text. */
export function firstText(...values: unknown[]): string {
  return values.find((value): value is string => typeof value === 'string' && value !== '') ?? '';
}
