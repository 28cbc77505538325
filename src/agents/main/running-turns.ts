// Which turns are alive, what runs for them, and which of them were stopped.
import type { ChildProcess } from 'node:child_process';
import { attempt } from '../../base/answer.ts';
import type { Cancel, Clock } from '../../base/clock.ts';
import { raizDe } from '../request-ids.ts';
import { waits } from '../waits.ts';

export { raizDe };

export interface RunEntry {
  /** Absent for a wait and for work without a child. A getter where the child comes later or changes. */
  readonly proc?: ChildProcess;
  /** Stops the run at once. */
  kill(): void;
}

type RunObserver = (key: string, entry: RunEntry) => void;

const DEFAULT_STOP_REASON = 'detenido desde la app';

const runs = new Map<string, RunEntry>();
const runObservers = new Set<RunObserver>();
const stopMarks = new Set<string>();
const stopReasons = new Map<string, string>();
const stopExpiries = new Map<string, Cancel>();
const stoppableWaits = new Set<{ reqId: string; end(): void }>();

/** Request id to the time it came in, for as long as its turn executes, with or without a child. Written by `turns`. */
export const activeReqs = new Map<string, number>();

/** The requests that a person is waiting for. Written by `turns`, and by `relay` for a flow. */
export const _reqsPrioritarios = new Set<string>();

/** The requests in the slot queue, which writes it. */
export const _reqsEnEspera = new Set<string>();

/** The runs, keyed by a request id, a sub-turn's id, or either with "_cola" while it waits for a slot. */
export const procRegistry: ReadonlyMap<string, RunEntry> = runs;

export const abortReasons: ReadonlyMap<string, string> = stopReasons;

export function isPartOf(key: string, reqId: string): boolean {
  return key === reqId || key.startsWith(`${reqId}_`);
}

function holdsTurn(ids: ReadonlySet<string>, reqId: string | undefined): boolean {
  return !!reqId && (ids.has(reqId) || ids.has(raizDe(reqId)));
}

export const esPrioritario = (reqId: string | undefined): boolean => holdsTurn(_reqsPrioritarios, reqId);

export const turnoCancelado = (reqId: string | undefined): boolean => holdsTurn(stopMarks, reqId);

export function liveReqs(): string[] {
  return [...new Set([...activeReqs.keys(), ...runs.keys()])];
}

/** The observer hears of every run just before it is registered. Its failure stops nothing. */
export function observeRuns(observer: RunObserver): Cancel {
  runObservers.add(observer);
  return () => void runObservers.delete(observer);
}

export function registerRun(key: string, entry: RunEntry): void {
  for (const observer of runObservers) attempt(() => observer(key, entry));
  // A run that is displaced must stay within reach of its turn's stop.
  const displaced = runs.get(key);
  if (displaced && displaced !== entry) {
    let twin = 2;
    while (runs.has(`${key}_${twin}`)) twin++;
    runs.set(`${key}_${twin}`, displaced);
  }
  runs.set(key, entry);
}

/** Forgets a run. Given its entry, it finds it also when a later run has taken its key, and spares that one. */
export function removeRun(key: string, entry = runs.get(key)): void {
  for (const [at, held] of runs) if (held === entry) runs.delete(at);
}

function killWhere(chosen: (key: string) => boolean): void {
  for (const [key, entry] of runs) {
    if (!chosen(key)) continue;
    attempt(() => entry.kill());
    runs.delete(key);
  }
}

/** Ends the request's own run, those of its sub-turns and their waits for a slot. Mark the stop first. */
export function killRunsOf(reqId: string): void {
  killWhere((key) => isPartOf(key, reqId));
}

export function killRegisteredRuns(): void {
  killWhere(() => true);
}

/** Marks the turn: from now on it starts nothing more. Stopping it again renews the mark and replaces the reason. */
export function markStopped(clock: Clock, reqId: string, reason?: string): void {
  if (!reqId) return;
  stopMarks.add(reqId);
  stopReasons.set(reqId, reason || DEFAULT_STOP_REASON);

  function expire(): void {
    stopReasons.delete(reqId);
    if ([..._reqsEnEspera].some((waiting) => isPartOf(waiting, reqId))) {
      stopExpiries.set(reqId, clock.after(waits.stopMarkRecheck, expire));
    } else {
      stopMarks.delete(reqId);
      stopExpiries.delete(reqId);
    }
  }
  stopExpiries.get(reqId)?.();
  stopExpiries.set(reqId, clock.after(waits.stopMark, expire));

  for (const wait of stoppableWaits) if (turnoCancelado(wait.reqId)) wait.end();
}

/**
 * Waits outside the slot queue: behind an update, or behind another turn of the same chat. Such a wait can outlast a
 * stop's mark, so it ends at the stop. Ask `turnoCancelado` afterwards.
 */
export function waitUnlessStopped(reqId: string | undefined, awaited: Promise<unknown>): Promise<void> {
  return new Promise((resolve, reject) => {
    const wait = {
      reqId: reqId ?? '',
      end() {
        stoppableWaits.delete(wait);
        resolve();
      },
    };
    stoppableWaits.add(wait);
    awaited.catch(reject).then(wait.end);
    if (turnoCancelado(reqId)) wait.end();
  });
}
