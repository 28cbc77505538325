// What a cut reply has already done, kept so that its continuation does not do it again after a restart.

import type { Clock } from '../base/clock.ts';
import { isRecord, parseJson } from '../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../base/storage.ts';
import type { Conversation } from '../conversations/records.ts';
import { chainKey } from './chain.ts';

const STORAGE_KEY = 'zuvPendingContinue';
const ACTS_MAX = 24;
const ACT_LENGTH_MAX = 200;
const DIRS_MAX = 60;

type Texts = Iterable<string> | null;

export interface ZuvPendingContinue {
  at: number;
  acts: string[];
  dirs: string[];
}

/** The manager's is held in memory too, so that it outlasts a storage that is full. */
export interface ZuvPendingState {
  ZUV_PENDING_CONT: ZuvPendingContinue | null;
}

function storedTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];
}

/** An action that comes back moves to the end. */
function mergedActs(stored: unknown, actions?: Texts): string[] {
  const fresh = new Set(Array.from(actions ?? [], (action) => String(action).slice(0, ACT_LENGTH_MAX)));
  return [...storedTexts(stored).filter((action) => !fresh.has(action)), ...fresh].slice(-ACTS_MAX);
}

/** Only hashes are stored, whatever comes in: an identity may hold a credential. */
function keysToStore(stored: unknown, keys?: Texts): string[] {
  const given = [...(keys ?? [])];
  return (given.length > 0 ? given : storedTexts(stored)).slice(-DIRS_MAX).map(chainKey);
}

/** Changes the chat's entry only; the caller saves the chat. */
export function setPendingContinue(
  entry: Pick<Conversation, 'pendingContinue' | 'pendingActs' | 'pendingDirs'> | null | undefined,
  on: boolean,
  actions?: Texts,
  keys?: Texts,
): void {
  if (!entry) return;
  if (!on) {
    delete entry.pendingContinue;
    delete entry.pendingActs;
    delete entry.pendingDirs;
    return;
  }
  const dirs = keysToStore(entry.pendingDirs, keys);
  const acts = mergedActs(entry.pendingActs, actions);
  entry.pendingContinue = 1;
  if (dirs.length > 0) entry.pendingDirs = dirs;
  if (acts.length > 0) entry.pendingActs = acts;
}

export function loadZuvPendingContinue(storage: KeyValueStorage): ZuvPendingContinue | null {
  const stored = parseJson(readStored(storage, STORAGE_KEY));
  if (!isRecord(stored)) return null;
  return { at: Number(stored.at) || 0, acts: storedTexts(stored.acts), dirs: storedTexts(stored.dirs) };
}

export function setZuvPendingContinue(
  { storage, clock }: { storage: KeyValueStorage; clock: Clock },
  state: ZuvPendingState,
  on: boolean,
  actions?: Texts,
  keys?: Texts,
): void {
  const before = state.ZUV_PENDING_CONT;
  const next = on
    ? { at: clock.now(), acts: mergedActs(before?.acts, actions), dirs: keysToStore(before?.dirs, keys) }
    : null;
  state.ZUV_PENDING_CONT = next;
  writeStored(storage, STORAGE_KEY, next && JSON.stringify(next));
}
