// The turns that wait for a slot, in their order: persons first, and within a priority whoever came first.
import { _reqsEnEspera, esPrioritario } from '../running-turns.ts';

/** A place in the order, and the time waited, which a turn keeps when it has to queue again. */
export interface Ticket {
  /** Empty for work that belongs to no request. */
  reqId: string;
  number: number;
  /** Milliseconds in the queue, those at the critical level apart. */
  waited: number;
  /** Hears at each look why there is no slot for it. */
  waitsFor?(reason: string): void;
}

export interface Entry {
  ticket: Ticket;
  grant(): void;
}

export interface Line {
  isPersons: boolean;
  entries: Entry[];
  /** When a long wait last ended without a slot. */
  lastLate: number;
}

export function createLines() {
  const persons: Line = { isPersons: true, entries: [], lastLate: -Infinity };
  const background: Line = { isPersons: false, entries: [], lastLate: -Infinity };
  /** Both lines, in the order in which slots are given. */
  const lines = [persons, background];
  const entries = () => lines.flatMap((line) => line.entries);

  return {
    lines,
    entries,
    add(entry: Entry): void {
      const { reqId, number } = entry.ticket;
      const line = (esPrioritario(reqId) ? persons : background).entries;
      const younger = line.findIndex(({ ticket }) => ticket.number > number);
      line.splice(younger < 0 ? line.length : younger, 0, entry);
      if (reqId) _reqsEnEspera.add(reqId);
    },
    /** Takes the entry out of its line. False when it was not waiting. */
    remove(entry: Entry): boolean {
      const line = lines.find((each) => each.entries.includes(entry))?.entries;
      if (!line) return false;
      line.splice(line.indexOf(entry), 1);
      const { reqId } = entry.ticket;
      if (!entries().some(({ ticket }) => ticket.reqId === reqId)) _reqsEnEspera.delete(reqId);
      return true;
    },
  };
}
