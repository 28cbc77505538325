// Admits agent CLIs by slots, so that several chats at once do not bring the machine, and the window, to a crawl.
import type { ChildProcess } from 'node:child_process';
import type { CliHouse, Provider } from '../../../accounts/records.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { _barreraCli } from '../barriers.ts';
import type { Latency } from '../latency.ts';
import { createQueue, type Place, type QueuePorts, type SlotCounts } from './queue.ts';
import { openSlotWait, type SlotWait } from './slot-wait.ts';
import { createToldWaits, preparing, type ToldWait, type WaitingRun } from './told-waits.ts';

export { createMemoryPressure, type MemoryPressure } from './pressure.ts';

/**
 * `occupy` turns the reservation into the child's slot, which is free again when the child has ended. `keep` is for work
 * that starts one child after another: the reservation lasts until it settles.
 */
export type Launch<T> = (
  occupy: (child: ChildProcess) => void,
  keep: <Work extends Promise<unknown>>(work: Work) => Work,
) => T | Promise<T>;

export interface Slots {
  /**
   * Waits for `ready`, a slot, a fresh credential and the end of the house's update, then calls `launch` in the caller's
   * scope and in the same step as the last look at the barrier. The reservation lasts until `launch` returns or throws,
   * and until a promise settles only when that was kept. Null when the turn was stopped first; rejects when `ready` or
   * the refresh does. Meanwhile the run's chat hears what it waits for.
   */
  withSlot<T>(house: Provider, run: WaitingRun, launch: Launch<T>, ready?: Promise<unknown>): Promise<T | null>;
  /** Frees a child's slot before its exit. Harmless the second time. */
  sueltaHuecoCli(pid: number | undefined): void;
  /** The CLIs that hold a slot. */
  liveCount(): number;
  hayHuecoCli(): boolean;
  /** Whether a slot would stay free after taking one. */
  sobraHuecoCli(): boolean;
  /** Counts the child of a call that never queues against the cap, until it has ended. */
  countChild(child: ChildProcess): void;
  /** Calls `start` in the same step as a look that finds no barrier of the house. */
  whenCliIsQuiet<T>(house: CliHouse, start: () => T | Promise<T>): Promise<T>;
  /** Gives back the one early entry at the end of a turn, if the turn took it: another one may have it now. */
  releaseEarlyEntry(reqId: string): void;
  counts(): SlotCounts;
}

export interface SlotPorts extends QueuePorts {
  latency: Pick<Latency, 'marca'>;
  /**
   * Renews the current scope's credential when little of its life is left. A stop does not wait for it, so it must
   * write nothing once its turn has ended.
   */
  aseguraCredencialFresca(): Promise<unknown>;
  /** Starts the turn's worked time. Called at each of its admissions. */
  arranca(reqId: string): void;
}

export function createSlots({ services }: MainContext, ports: SlotPorts): Slots {
  const queue = createQueue(services, ports);
  const tellWaits = createToldWaits(services.clock);

  function ocupaHuecoCli(child: ChildProcess, place: Place, reqId: string): void {
    ports.latency.marca(reqId, 'T5_enviado', { pid: child.pid ?? 0 });
    queue.countChild(child);
    place.leave();
  }

  // Whoever grants a slot only resolves a promise. All that follows comes after an `await` of the waiting turn, and
  // so runs in its own credential scope, never in that of the turn that made room.
  async function esperaHuecoCli(place: Place, wait: SlotWait, told: ToldWait, reqId: string): Promise<void> {
    await wait.until(place.granted);
    if (wait.isStopped()) return;
    told.goesOn();
    if (reqId) ports.arranca(reqId);
    await wait.until(ports.aseguraCredencialFresca());
  }

  async function withSlot<T>(
    house: Provider,
    run: WaitingRun,
    launch: Launch<T>,
    ready?: Promise<unknown>,
  ): Promise<T | null> {
    const { reqId = '' } = run;
    const wait = openSlotWait(reqId);
    const told = tellWaits(run);
    let work: T | Promise<T> | undefined;
    function untilProgram(prepared: Promise<unknown>): Promise<void> {
      told.waitsFor(preparing(house));
      return wait.until(prepared);
    }
    try {
      if (ready) await untilProgram(ready);
      ports.latency.marca(reqId, 'T4_proveedor');
      const ticket = queue.ticket(reqId, told.waitsFor);
      while (!wait.isStopped()) {
        const barrier = _barreraCli.get(house);
        if (barrier) {
          await untilProgram(barrier);
          continue;
        }
        const place = queue.join(ticket);
        let kept: Promise<unknown> | undefined;
        try {
          await esperaHuecoCli(place, wait, told, reqId);
          if (!wait.isStopped() && !_barreraCli.has(house)) {
            work = launch(
              (child) => ocupaHuecoCli(child, place, reqId),
              (keptWork) => {
                kept = keptWork;
                return keptWork;
              },
            );
            return work;
          }
        } finally {
          if (kept) kept.then(place.leave, place.leave);
          else place.leave();
        }
      }
      return null;
    } finally {
      wait.close();
      const end = () => told.end(wait.isStopped());
      Promise.resolve(work).then(end, end);
    }
  }

  return {
    withSlot,
    sueltaHuecoCli: queue.sueltaHuecoCli,
    liveCount: () => queue.counts().live,
    hayHuecoCli: () => queue.freeSlots() > 0,
    sobraHuecoCli: () => queue.freeSlots() > 1,
    countChild: queue.countChild,
    async whenCliIsQuiet(house, start) {
      while (_barreraCli.has(house)) await _barreraCli.get(house);
      return start();
    },
    releaseEarlyEntry: queue.releaseEarlyEntry,
    counts: queue.counts,
  };
}
