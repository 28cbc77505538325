// The vault as JSON text, and the changes to it.
import { isRecord } from '../base/json.ts';
import type { VaultAddress } from './channels.ts';
import type { Vault, VaultItem } from './records.ts';

export const DEFAULT_PROJECT = 'general';
/** The date of an entry that was never given one: older than every change. */
export const NO_DATE = 1;
/** The last date of the calendar. A later one could not be followed by another. */
const LAST_DATE = 8.64e15;
const UNESCAPED_QUOTE = /(?<!\\)(?:\\\\)*"/g;

function withoutPrefix(_key: string, value: unknown): unknown {
  if (typeof value === 'string') return value.slice(1);
  return isRecord(value) ? new Map(Object.entries(value).map(([key, inner]) => [key.slice(1), inner])) : value;
}

/** Parses JSON with every object as a Map. Texts go behind a prefix meanwhile: an object puts keys like "7" first. */
export function parseInOrder(text: string): unknown {
  let quotes = 0;
  const prefixed = text.replace(UNESCAPED_QUOTE, (quote) => (quotes++ % 2 === 0 ? `${quote}~` : quote));
  try {
    return JSON.parse(prefixed, withoutPrefix);
  } catch {
    // The parser's own message quotes the text.
    throw new Error('the decrypted text is not valid JSON');
  }
}

export function stringifyInOrder(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stringifyInOrder).join(',')}]`;
  if (!isRecord(value)) return JSON.stringify(value);
  const fields = value instanceof Map ? [...value] : Object.entries(value);
  const written = fields.filter(([, inner]) => inner !== undefined);
  return `{${written.map(([key, inner]) => `${JSON.stringify(key)}:${stringifyInOrder(inner)}`).join(',')}}`;
}

/** A value as text. Agents write JSON, so a PIN may arrive as a number and a login as an object. */
export function asText(value: unknown): string {
  if (value === undefined || value === null) return '';
  return typeof value === 'string' ? value : stringifyInOrder(value);
}

function itemOf(stored: unknown): VaultItem {
  const item = stored instanceof Map ? Object.fromEntries(stored) : { data: stored };
  return { ...item, data: asText(item.data) };
}

/** Reads a vault. Undefined for a value that a save could not write back whole. Unknown fields of an item are kept. */
export function vaultOf(parsed: unknown): Vault | undefined {
  if (!(parsed instanceof Map)) return undefined;
  const vault: Vault = new Map();
  for (const [project, stored] of parsed) {
    const entries = stored || new Map();
    if (!(entries instanceof Map)) return undefined;
    vault.set(project, new Map([...entries].map(([name, item]) => [name, itemOf(item)])));
  }
  return vault;
}

/** The time of an entry's last change. */
export function dateOf({ updatedAt }: VaultItem): number {
  return typeof updatedAt === 'number' && updatedAt > 0 && updatedAt <= LAST_DATE ? updatedAt : NO_DATE;
}

export const projectOf = (address: VaultAddress) => (asText(address.project) || DEFAULT_PROJECT).trim();

export function setEntry(vault: Vault, address: VaultAddress, item: VaultItem): void {
  if (address.name === undefined || address.name === null) throw new Error('A credential needs a name.');
  const project = projectOf(address);
  vault.set(project, (vault.get(project) ?? new Map()).set(asText(address.name), item));
}

/** Deletes an entry, and a project with its last one. False when there is none. */
export function deleteEntry(vault: Vault, address: VaultAddress): boolean {
  const project = projectOf(address);
  const entries = vault.get(project);
  if (!entries?.delete(asText(address.name))) return false;
  if (entries.size === 0) vault.delete(project);
  return true;
}
