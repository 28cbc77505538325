// Whose a process is: its mark tells that an agent has started it, but somebody may be working in it all the same.
import type { Services } from '../../../base/main/services.ts';
import { type ProcessRow, processTable, RUN_MARK } from './process-table.ts';

/** The mark of a run. An installation has one of another form: cut short, it would leave its program broken. */
const OF_A_RUN = /^[0-9a-f]+$/;

/** Leaves out what has a terminal or a window, such as an editor of an agent, and all that belongs to it. */
export function withoutUsed(marked: ProcessRow[]): ProcessRow[] {
  const byId = new Map(marked.map((row) => [row.pid, row]));
  function eldest(row: ProcessRow): ProcessRow {
    const parent = byId.get(row.parent);
    return parent ? eldest(parent) : row;
  }
  const used = new Set(marked.filter(({ inUse }) => inUse).map(eldest));
  return marked.filter((row) => !used.has(eldest(row)));
}

/**
 * The ids of what agents have started and what still runs, also after its agent's end. What has left its run's group is
 * not among them when the user may be working in it. Rejects when the system does not tell.
 */
export async function startedByAgents(services: Services): Promise<ReadonlySet<number>> {
  // An application that an agent has started carries a mark itself, as do its window and its helpers.
  const own = services.env[RUN_MARK];
  const marked = (await processTable(services)).filter(({ mark }) => OF_A_RUN.test(mark) && mark !== own);
  const runs = new Set(marked.filter(({ parent }) => parent === process.pid).map(({ group }) => group));
  const strays = marked.filter(({ group }) => !runs.has(group));
  return new Set([...marked.filter(({ group }) => runs.has(group)), ...withoutUsed(strays)].map(({ pid }) => pid));
}
