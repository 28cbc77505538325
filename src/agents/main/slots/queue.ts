// Who holds a slot, and who gets the next one. Work is never cancelled to make room.
import type { ChildProcess } from 'node:child_process';
import type { Cancel } from '../../../base/clock.ts';
import type { Services } from '../../../base/main/services.ts';
import { waits } from '../../waits.ts';
import { whenEnded } from '../processes/groups.ts';
import { _reqsEnEspera, esPrioritario } from '../running-turns.ts';
import type { Escapes } from './escape.ts';
import { CRITICAL, cliMaxOf, type PressureLevel, WARNING } from './levels.ts';
import type { MemoryPressure } from './pressure.ts';

/** First a place in the queue, then a reservation: without one the whole queue would pass before the first launch. */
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
  /** With an empty id for work that belongs to no request. */
  join(reqId: string): Place;
  countChild(child: ChildProcess): void;
  sueltaHuecoCli(pid: number | undefined): void;
  /** Below 0 when turns have entered by time, or the cap has fallen. */
  freeSlots(): number;
  counts(): SlotCounts;
}

export interface QueuePorts {
  pressure: Pick<MemoryPressure, 'presionMemoria' | 'onPressureDrop'>;
}

interface Entry {
  reqId: string;
  isPersons: boolean;
  grant(): void;
  cancelEscape?: Cancel;
}

export function createQueue({ clock, machine }: Services, escapes: Escapes, ports: QueuePorts): Queue {
  const CLI_MAX = cliMaxOf(machine);
  /** By process id, so that the slot of a process that is gone can be found. */
  const _cliVivos = new Set<number>();
  const _cliReservados = new Set<Entry>();
  const _cliCola: Entry[] = [];
  let _cliSobrepasos = 0;
  let loggedLevel = 0;
  let cancelWatches: Cancel[] = [];

  const occupied = () => _cliVivos.size + _cliReservados.size;

  function topeCliAhora(level: PressureLevel): number {
    if (level === CRITICAL) return 0;
    return level === WARNING ? 1 : CLI_MAX;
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

  function dequeue(entry: Entry): boolean {
    const index = _cliCola.indexOf(entry);
    if (index < 0) return false;
    _cliCola.splice(index, 1);
    entry.cancelEscape?.();
    if (!_cliCola.some(({ reqId }) => reqId === entry.reqId)) _reqsEnEspera.delete(entry.reqId);
    return true;
  }

  function enter(entry: Entry): void {
    dequeue(entry);
    _cliReservados.add(entry);
    entry.grant();
  }

  function enterByTime(entry: Entry): void {
    _cliSobrepasos += 1;
    console.log(`[ZUV] cola de agentes: se entra sin hueco tras esperar (${_cliSobrepasos})`);
    enter(entry);
  }

  /** A machine may recover, and a process may vanish, without any turn ending. Nothing ticks while idle. */
  function watchForRoom(cap: number): void {
    for (const cancel of cancelWatches) cancel();
    cancelWatches = [];
    if (_cliCola.length === 0 && _cliVivos.size === 0) return;
    const period = _cliCola.length > 0 && cap < CLI_MAX ? waits.pressureRecheck : waits.slotSweep;
    cancelWatches = [clock.after(period, _atiendeCola), ports.pressure.onPressureDrop(_atiendeCola)];
  }

  function _atiendeCola(): void {
    _limpiaMuertos();
    const level = ports.pressure.presionMemoria();
    const cap = topeCliAhora(level);
    _apuntaPresion(level, cap);
    while (_cliCola[0] && occupied() < cap) enter(_cliCola[0]);
    watchForRoom(cap);
  }

  function join(reqId: string): Place {
    const entry: Entry = { reqId, isPersons: esPrioritario(reqId), grant() {} };
    const granted = new Promise<void>((resolve) => {
      entry.grant = resolve;
    });
    const ahead = entry.isPersons ? _cliCola.filter(({ isPersons }) => isPersons) : _cliCola;
    _cliCola.splice(ahead.length, 0, entry);
    _atiendeCola();
    if (!_cliReservados.has(entry)) {
      if (reqId) _reqsEnEspera.add(reqId);
      entry.cancelEscape = escapes.start(reqId, () => enterByTime(entry));
    }
    return {
      granted,
      leave() {
        if (dequeue(entry) || _cliReservados.delete(entry)) _atiendeCola();
      },
    };
  }

  function sueltaHuecoCli(pid: number | undefined): void {
    if (pid) _cliVivos.delete(pid);
    _atiendeCola();
  }

  return {
    join,
    countChild(child) {
      const { pid } = child;
      if (!pid) return;
      _cliVivos.add(pid);
      whenEnded(child, () => sueltaHuecoCli(pid));
      _atiendeCola();
    },
    sueltaHuecoCli,
    freeSlots: () => topeCliAhora(ports.pressure.presionMemoria()) - occupied(),
    counts: () => ({ live: _cliVivos.size, reserved: _cliReservados.size, waiting: _cliCola.length }),
  };
}
