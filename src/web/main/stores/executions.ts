// Which tasks of agents may have acted without anybody knowing how they ended. After a crash nothing begins before the
// user has looked at them: the same work done twice can do harm.
import { randomUUID } from 'node:crypto';
import type { Clock } from '../../../base/clock.ts';
import { isRecord, parseJsonList } from '../../../base/json.ts';
import { createQueue } from '../../../base/queue.ts';
import type { InterruptedExecution } from '../../records.ts';
import type { DurableMap } from './durable-map.ts';

const KEY = 'attempts';
export const OWNERS_MAX = 1000;

interface Execution extends InterruptedExecution {
  /** The start of the server in which it began. */
  bootId: string;
}

const isName = (value: unknown, longest: number): value is string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it refuses
  typeof value === 'string' && value.length >= 1 && value.length <= longest && !/[\x00-\x1f\x7f]/.test(value);

export const isOwner = (value: unknown): value is string => isName(value, 300);

const isIdentity = (value: unknown): value is Omit<InterruptedExecution, 'at'> =>
  isRecord(value) &&
  isName(value.reqId, 200) &&
  isName(value.convId, 200) &&
  Array.isArray(value.owners) &&
  value.owners.length <= OWNERS_MAX &&
  value.owners.every(isOwner);

function isExecution(value: unknown): value is Execution {
  if (!isIdentity(value)) return false;
  const { at, bootId } = value as Partial<Execution>;
  return Number.isSafeInteger(at) && (at as number) >= 0 && isName(bootId, 200);
}

/** Stands for what a damaged ledger may have held, so that the user is asked all the same. */
const lost = (at: number): Execution => ({ reqId: 'unreadable', convId: 'unreadable', owners: [], at, bootId: 'lost' });

function readExecutions(store: DurableMap, now: number): { list: Execution[]; isDamaged: boolean } {
  const stored = parseJsonList(store.get(KEY) ?? '[]');
  const byId = new Map((stored ?? []).filter(isExecution).map((execution) => [execution.reqId, execution]));
  const isDamaged = store.isDamaged || byId.size !== stored?.length;
  if (isDamaged) byId.set('unreadable', lost(now));
  return { list: [...byId.values()], isDamaged };
}

export function createExecutions({ now }: Pick<Clock, 'now'>, store: DurableMap) {
  const bootId = randomUUID();
  const inTurn = createQueue();
  const { list, isDamaged } = readExecutions(store, now());
  let executions = list;
  /** The executions whose runs have ended, whatever came of them. */
  const finished = new Set<string>();
  /**
   * The executions of which all that came is known. One that the disk has refused to forget goes with the next change.
   */
  const settled = new Set<string>();

  /** Writes the ledger. When it rejects, nothing has changed. */
  async function save(next: Execution[]): Promise<void> {
    const open = next.filter(({ reqId }) => !settled.has(reqId));
    await store.change([KEY, JSON.stringify(open)]);
    executions = open;
    for (const reqId of settled) finished.delete(reqId);
    settled.clear();
  }

  if (isDamaged) void inTurn(() => save(executions)).catch(() => {});

  const find = (wanted: string) => executions.find(({ reqId }) => reqId === wanted);

  const pending = (): InterruptedExecution[] =>
    executions
      .filter((execution) => execution.bootId !== bootId)
      .map(({ reqId, convId, owners, at }) => ({ reqId, convId, owners, at }));

  return {
    pending,
    blocked: () => pending().length > 0,

    begin: ({ reqId, convId, owners }: Omit<InterruptedExecution, 'at'>): Promise<void> =>
      inTurn(async () => {
        const identity = { reqId, convId, owners };
        if (!isIdentity(identity)) throw new Error('Invalid execution identity');
        if (pending().length > 0) throw new Error('Prior execution pending review');
        if (find(reqId)) throw new Error('Duplicate execution request');
        await save([...executions, { ...identity, at: now(), bootId }]);
      }),

    returned(reqId: string): void {
      if (find(reqId)?.bootId !== bootId) throw new Error('Unknown current execution');
      finished.add(reqId);
    },

    /**
     * Forgets an execution: what came of it is on disk, or it has done nothing. Its chat and its answer may both tell
     * of it.
     */
    complete: (reqId: string): Promise<void> =>
      inTurn(async () => {
        const execution = find(reqId);
        if (!execution) return;
        if (execution.bootId !== bootId || !finished.has(reqId)) {
          throw new Error('Execution has not returned in this boot');
        }
        settled.add(reqId);
        await save(executions);
      }),

    /** Lets executions go on, as the user has decided. They must be all that wait, so that he has seen each. */
    authorizeRetry: (reqIds: readonly string[]): Promise<void> =>
      inTurn(async () => {
        const waiting = pending().map(({ reqId }) => reqId);
        const isExact = new Set(reqIds).size === waiting.length && reqIds.length === waiting.length;
        if (!isExact || !waiting.every((reqId) => reqIds.includes(reqId))) {
          throw new Error('Stale or incomplete pending execution authorization');
        }
        if (waiting.length > 0) await save(executions.filter((execution) => execution.bootId === bootId));
      }),
  };
}

export type Executions = ReturnType<typeof createExecutions>;
