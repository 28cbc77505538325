// Who holds a slot, and who gets the next one. Work is never cancelled to make room.
import type { ChildProcess } from 'node:child_process';
import type { Cancel } from '../../../base/clock.ts';
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { whenEnded } from '../processes/groups.ts';
import { raizDe } from '../running-turns.ts';
import { CRITICAL, cliMaxOf, NORMAL, type PressureLevel, WARNING } from './levels.ts';
import { createLines, type Entry, type Line, type Ticket } from './lines.ts';
import type { MemoryPressure } from './pressure.ts';

/** A turn's place in the queue, then its reservation: without one the whole queue would pass before the first start. */
export interface Place {
  granted: Promise<void>;
  /** Gives up whichever it is. Harmless the second time, so nobody can give back another turn's reservation. */
  leave(): void;
}

export interface SlotCounts {
  live: number;
  reserved: number;
  waiting: number;
}

export interface Queue {
  /** Makes a ticket, with an empty id for work that belongs to no request. */
  ticket(reqId: string, waitsFor?: Ticket['waitsFor']): Ticket;
  join(ticket: Ticket): Place;
  countChild(child: ChildProcess): void;
  sueltaHuecoCli(pid: number | undefined): void;
  releaseEarlyEntry(reqId: string): void;
  /** How many slots are free. Below 0 when turns have entered by time, or the cap has fallen. */
  freeSlots(): number;
  counts(): SlotCounts;
}

const LOW_MEMORY = 'Queda poca memoria libre';

export interface QueuePorts {
  pressure: Pick<MemoryPressure, 'presionMemoria' | 'onPressureDrop'>;
}

export function createQueue({ clock, machine }: Services, ports: QueuePorts): Queue {
  const CLI_MAX = cliMaxOf(machine);
  /** The CLIs that hold a slot, by process id, so that the slot of a process that is gone can be found. */
  const _cliVivos = new Set<number>();
  const _cliReservados = new Set<Entry>();
  const queued = createLines();
  let tickets = 0;
  let lookedAt = 0;
  /** The ticket that has the one early entry, until its turn ends. */
  let early: Ticket | undefined;
  let _cliSobrepasos = 0;
  let loggedLevel = 0;
  let cancelWatches: Cancel[] = [];

  const occupied = () => _cliVivos.size + _cliReservados.size;

  function topeCliAhora(level: PressureLevel): number {
    if (level === CRITICAL) return 0;
    return level === WARNING ? 1 : CLI_MAX;
  }

  /** Why no further agent begins. */
  function reasonAt(level: PressureLevel): string {
    const isFull = level !== CRITICAL && occupied() >= CLI_MAX;
    return isFull || level === NORMAL ? `Ya trabajan los ${CLI_MAX} agentes que aguanta este equipo` : LOW_MEMORY;
  }

  function _apuntaPresion(level: PressureLevel, cap: number): void {
    if (level === loggedLevel) return;
    loggedLevel = level;
    console.log(
      `[ZUV] presión de memoria del sistema: ${level} (1 normal, 2 aviso, 4 crítica) → caben ${cap} agente(s) a la vez`,
    );
  }

  function _limpiaMuertos(): void {
    for (const pid of _cliVivos) {
      try {
        machine.kill(pid, 0);
      } catch {
        _cliVivos.delete(pid);
      }
    }
  }

  /**
   * Adds the time since the last look to all who wait. The level of now stands for all of it, and it is longer than a
   * second when the machine slept.
   */
  function countWaiting(level: PressureLevel): void {
    const now = clock.monotonic();
    const passed = Math.min(now - lookedAt, waits.queueLook);
    if (level !== CRITICAL) for (const { ticket } of queued.entries()) ticket.waited += passed;
    lookedAt = now;
  }

  function enter(entry: Entry): void {
    queued.remove(entry);
    _cliReservados.add(entry);
    entry.grant();
  }

  /** How the first of a line may enter without a slot, so that a hard cap never turns into a hang. */
  function wayByTime(line: Line, ticket: Ticket, level: PressureLevel): 'early' | 'late' | undefined {
    if (level === CRITICAL) return undefined;
    // One turn at a time in the whole application: with room for one agent, three panels must not all get in.
    const earlyEntryIsFree = !early || early === ticket;
    if (line.isPersons && earlyEntryIsFree && ticket.waited >= waits.earlyEntry) return 'early';
    // When memory is short, it is read again before the next one: twenty agents at once would use up what is left.
    const isNextsTurn = level === NORMAL || clock.monotonic() - line.lastLate >= waits.raisedLevelLife;
    return ticket.waited >= waits.CLI_ESPERA_MAX_MS && isNextsTurn ? 'late' : undefined;
  }

  /** Lets the first of the line in without a slot when it has waited long enough. Answers whether it did. */
  function enterByTime(line: Line, level: PressureLevel): boolean {
    const [eldest] = line.entries;
    const way = eldest && wayByTime(line, eldest.ticket, level);
    if (!way) return false;
    if (way === 'early') early = eldest.ticket;
    else line.lastLate = clock.monotonic();
    _cliSobrepasos += 1;
    console.log(`[ZUV] cola de agentes: se entra sin hueco tras esperar (${_cliSobrepasos})`);
    enter(eldest);
    return true;
  }

  /** Plans the next look: a machine may recover, or a process vanish, while no turn ends. Idle, nothing ticks. */
  function watchForRoom(): void {
    for (const cancel of cancelWatches) cancel();
    cancelWatches = [];
    const { waiting, live } = counts();
    if (waiting + live === 0) return;
    const nextLook = clock.after(waiting > 0 ? waits.queueLook : waits.slotSweep, _atiendeCola);
    cancelWatches = [nextLook, ports.pressure.onPressureDrop(_atiendeCola)];
  }

  function _atiendeCola(): void {
    _limpiaMuertos();
    const level = ports.pressure.presionMemoria();
    const cap = topeCliAhora(level);
    _apuntaPresion(level, cap);
    countWaiting(level);
    for (const { entries } of queued.lines) while (entries[0] && occupied() < cap) enter(entries[0]);
    for (const line of queued.lines) while (enterByTime(line, level));
    for (const { ticket } of queued.entries()) ticket.waitsFor?.(reasonAt(level));
    watchForRoom();
  }

  function join(ticket: Ticket): Place {
    const entry: Entry = { ticket, grant() {} };
    const granted = new Promise<void>((resolve) => {
      entry.grant = resolve;
    });
    countWaiting(ports.pressure.presionMemoria());
    queued.add(entry);
    _atiendeCola();
    return {
      granted,
      leave() {
        if (queued.remove(entry) || _cliReservados.delete(entry)) _atiendeCola();
      },
    };
  }

  function sueltaHuecoCli(pid: number | undefined): void {
    if (pid) _cliVivos.delete(pid);
    _atiendeCola();
  }

  function counts(): SlotCounts {
    return { live: _cliVivos.size, reserved: _cliReservados.size, waiting: queued.entries().length };
  }

  return {
    ticket: (reqId, waitsFor) => ({ reqId, number: ++tickets, waited: 0, waitsFor }),
    join,
    countChild(child) {
      const { pid } = child;
      if (!pid) return;
      _cliVivos.add(pid);
      whenEnded(child, () => sueltaHuecoCli(pid));
      _atiendeCola();
    },
    sueltaHuecoCli,
    releaseEarlyEntry(reqId) {
      if (!early || raizDe(early.reqId) !== raizDe(reqId)) return;
      early = undefined;
      _atiendeCola();
    },
    freeSlots: () => topeCliAhora(ports.pressure.presionMemoria()) - occupied(),
    counts,
  };
}
