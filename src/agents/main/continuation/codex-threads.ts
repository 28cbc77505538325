// The Codex thread of each chat, kept across a restart of the engine.
import { join } from 'node:path';
import { HOUR } from '../../../base/durations.ts';
import { isRecord, recordOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { writeCache } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { ChatThreads } from '../../../conversations/main/ports.ts';
import { type SeenHistory, seenHistory } from './delta.ts';
import type { History } from './fingerprints.ts';

const FILE_CAP = 16 * MiB;

export interface CodexThreadEntry extends SeenHistory {
  threadId: string;
  /** The account that the thread belongs to; 0 without a leased credential. */
  cuenta?: number;
  /** When it was armed. */
  at: number;
  /** The turn's fingerprint: model, folder, system text, sign-in. */
  fp: string;
  /** How many messages the history had. */
  prevLen: number;
  /** The digests of the three notes last sent. Without them the next resume sends every note. */
  dh?: { a: string; b: string; c: string };
  /** Resumed turns since the last one that sent every note. */
  sinceFull?: number;
}

/** A Codex run that ended clean. */
export interface CleanCodexRun extends Pick<CodexThreadEntry, 'threadId' | 'cuenta' | 'fp' | 'dh' | 'sinceFull'> {
  messages: History;
  /** The run's reply. */
  text: string;
  reqId?: string;
}

/** The threads by conversation id. A turn and a deletion `take` the chat's entry: only a clean run arms it again. */
export interface HilosCodex extends ChatThreads<CodexThreadEntry> {
  get(convId: string): CodexThreadEntry | undefined;
  set(convId: string, entry: CodexThreadEntry): HilosCodex;
  delete(convId: string): boolean;
  clear(): void;
  /**
   * Saves the run's thread for the chat's next turn, unless there is no chat or it was deleted meanwhile. Await
   * `digestAhead` first.
   */
  arm(convId: string | undefined, run: CleanCodexRun): void;
  /** Writes the entries younger than an hour, once `carga` has run. Every change made through this map does so. */
  guarda(): void;
  /** Reads what was saved. Once, at start-up. */
  carga(): void;
}

export function createCodexThreads(
  { services: { fs, clock }, profile }: MainContext,
  ports: { isDead(convId: string): boolean },
): HilosCodex {
  const file = join(profile, 'hilos-codex.json');
  const entries = new Map<string, CodexThreadEntry>();
  let loaded = false;

  const isRecent = ({ at }: { at?: unknown }) => typeof at === 'number' && clock.now() - at < HOUR;

  function isUsable(value: unknown): value is CodexThreadEntry {
    return isRecord(value) && typeof value.threadId === 'string' && isRecent(value);
  }

  function guarda(): void {
    if (loaded) writeCache(fs, file, Object.fromEntries([...entries].filter(([, entry]) => isRecent(entry))));
  }

  function put(convId: string, entry: CodexThreadEntry): void {
    entries.set(convId, entry);
    guarda();
  }

  function take(convId: string): CodexThreadEntry | undefined {
    const entry = entries.get(convId);
    if (entries.delete(convId)) guarda();
    return entry;
  }

  const threads: HilosCodex = {
    take,
    put,
    guarda,
    get: (convId) => entries.get(convId),
    delete: (convId) => take(convId) !== undefined,
    set(convId, entry) {
      put(convId, entry);
      return threads;
    },
    clear() {
      entries.clear();
      guarda();
    },
    arm(convId, { threadId, cuenta = 0, fp, messages, text, reqId, dh, sinceFull = 0 }) {
      if (!convId || ports.isDead(convId)) return;
      const seen = seenHistory(messages, text, reqId);
      put(convId, { threadId, cuenta, at: clock.now(), fp, prevLen: messages.length, ...seen, dh, sinceFull });
    },
    carga() {
      for (const [convId, value] of Object.entries(recordOf(readJsonBounded(fs, file, FILE_CAP)))) {
        if (isUsable(value) && !entries.has(convId)) entries.set(convId, value);
      }
      loaded = true;
    },
  };
  return threads;
}
