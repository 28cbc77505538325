import { type Fields, isRecord } from '../base/json.ts';

/** `telegram.json`. Fields that this version does not know stay. */
export interface Configuration extends Fields {
  enabled?: unknown;
  /** The link key. It never leaves this computer: the relay knows its hash. */
  apiKey?: string | null;
  /** The linked chats, as the relay told them last. */
  allowed?: unknown[] | null;
  /** The updates that the page has stored and the relay has not yet forgotten. */
  vistos?: number[] | null;
  /** The installation that switched the bridge on. Files of older versions name none, and then it waits for the user. */
  installation?: unknown;
}

export function tgConfigValid(value: unknown): value is Configuration {
  if (!isRecord(value)) return false;
  const { vistos, allowed, apiKey } = value;
  return (
    (vistos == null || (Array.isArray(vistos) && vistos.every(Number.isFinite))) &&
    (allowed == null || Array.isArray(allowed)) &&
    (apiKey == null || typeof apiKey === 'string')
  );
}

export const linkedChats = ({ allowed }: Configuration): string[] => (allowed ?? []).map(String);

export const storedUpdates = ({ vistos }: Configuration): number[] => vistos ?? [];
