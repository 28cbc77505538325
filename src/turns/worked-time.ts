// How long a turn has worked: from its first slot on, without the time that the computer slept.
import { raizDe } from '../agents/request-ids.ts';
import { systemClock } from '../base/clock.ts';

/** The clock of all turns. A turn and its sub-turns share one entry. */
export interface RelojDeTurnos {
  /** Starts the time of a turn. Only its first call counts. */
  arranca(reqId: string | undefined): void;
  /** The time that the turn has worked, in milliseconds; 0 before the start. */
  trabajo(reqId: string | undefined): number;
  olvida(reqId: string | undefined): void;
  raizDe(reqId: string): string;
}

export interface TimeSources {
  ahora?(): number;
  /** The milliseconds that the computer has slept so far. */
  dormidoTotal?(): number;
}

export function crearRelojDeTurnos({
  ahora = systemClock.now,
  dormidoTotal = () => 0,
}: TimeSources = {}): RelojDeTurnos {
  const starts = new Map<string, { desde: number; dormido: number }>();

  return {
    arranca(reqId = '') {
      const root = raizDe(reqId);
      if (root && !starts.has(root)) starts.set(root, { desde: ahora(), dormido: dormidoTotal() });
    },
    trabajo(reqId = '') {
      const start = starts.get(raizDe(reqId));
      return start ? Math.max(0, ahora() - start.desde - (dormidoTotal() - start.dormido)) : 0;
    },
    olvida: (reqId = '') => void starts.delete(raizDe(reqId)),
    raizDe,
  };
}
