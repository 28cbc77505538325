// Every input of a browser acts once, also when its answer is lost, the browser sends it again or the server dies. What
// has begun and was never confirmed is not repeated: it holds up all others until the user has looked at the page.
import { within } from '../../../base/clock.ts';
import { isRecord } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { Services } from '../../../base/main/services.ts';
import { createQueue } from '../../../base/queue.ts';
import { CLIENT_ID, validateCommand, validateOperation } from '../../protocol/commands.ts';
import type { WebCommand } from '../../records.ts';
import type { InputSteps, Journal } from '../ports.ts';
import { ensurePrivateFolder } from '../private-folder.ts';
import { waits } from '../waits.ts';
import { openRows } from './rows.ts';
import { createBarriers, createDigest, type Row } from './stored.ts';

export interface JournalOptions {
  services: Pick<Services, 'fs' | 'clock' | 'platform'>;
  folder: string;
  epoch: string;
  /** An input takes so long that the page must hang. */
  onTimeout(): void;
}

/** What the user writes may be a secret, and only the tab that sent it needs it back. */
function withoutWords(result: unknown): unknown {
  if (!isRecord(result)) return result;
  const { edited: _, ...rest } = result;
  return rest;
}

export function createJournal({ services, folder, epoch, onTimeout }: JournalOptions): Journal {
  const { fs, clock } = services;
  ensurePrivateFolder(fs, folder);
  const digest = createDigest(fs, folder);
  const barriers = createBarriers(fs, folder, digest);
  const rows = openRows(services, folder, barriers, epoch);
  const inTurn = createQueue();
  /** Their effects still run. */
  const live = new Set<string>();
  /** In hand now. */
  const settling = new Set<string>();
  /** The last input of each client with all that it was answered: the answer may be lost. */
  const answers = new Map<string, { key: string; result: unknown }>();
  void inTurn(rows.tidy);

  async function deadline<Result>(work: Promise<Result>): Promise<Result> {
    const late = Symbol('late');
    const outcome = await within(clock, waits.effect, work, late);
    if (outcome !== late) return outcome as Result;
    onTimeout();
    throw new Error('operation deadline exceeded; review pending effects');
  }

  function resultOf({ key, client, result }: Row): unknown {
    const last = answers.get(client);
    return last?.key === key ? last.result : result;
  }

  /** What came of an input that was here before. */
  function repeated(row: Row, text: string): unknown {
    const isSame = row.hash === digest(text) || row.hash === sha256Hex(text);
    if (!isSame) throw new Error('command conflict');
    if (row.status === 'reviewed') throw new Error('reviewed command will not repeat');
    if (row.status === 'pending') throw new Error('ambiguous command; reconcile before a new action');
    return resultOf(row);
  }

  async function perform<Result>(client: string, command: WebCommand, steps: InputSteps<Result>): Promise<Result> {
    if (!CLIENT_ID.test(client)) throw new Error('invalid client');
    const { id, seq, event, node } = command;
    const key = `${client}:${id}`;
    const text = JSON.stringify(command);
    const earlier = rows.get(key);
    if (earlier) return repeated(earlier, text) as Result;
    if (rows.pending().length > 0) throw new Error('ambiguous earlier command; reconciliation required');
    if (command.epoch !== journal.epoch) throw new Error('stale epoch');
    if (seq !== rows.next(client)) throw new Error('sequence gap');
    await deadline(steps.validate());

    const at = clock.now();
    const row: Row = { key, client, seq, hash: digest(text), epoch: command.epoch, event, node, status: 'pending', at };
    settling.add(key);
    try {
      await rows.append(row);
      live.add(key);
      const effect = Promise.resolve()
        .then(steps.act)
        .finally(() => live.delete(key));
      const result = await deadline(effect);
      await rows.append({ ...row, status: 'committed', result: withoutWords(result) });
      answers.set(client, { key, result });
      void inTurn(rows.tidy);
      return result;
    } finally {
      settling.delete(key);
    }
  }

  async function review(key: string): Promise<void> {
    const row = rows.get(key);
    if (!row) throw new Error('unknown command');
    if (row.status === 'reviewed') return;
    if (row.status === 'committed') throw new Error('command is already committed');
    if (live.has(key)) throw new Error('original effect is still running');
    const reviewed: Row = { ...row, status: 'reviewed', reviewedAt: clock.now(), result: { repeated: false } };
    // First, so that no later start asks once more for what has left the journal by then.
    if (row.event === 'recovery') barriers.settle(reviewed);
    await rows.append(reviewed);
  }

  const journal: Journal = {
    epoch,
    execute: (client, command, steps) => inTurn(() => perform(client, validateCommand(command), steps)),
    executeOperation: (client, operation, steps) => inTurn(() => perform(client, validateOperation(operation), steps)),
    reconcile: (key, guard) =>
      inTurn(() => {
        guard();
        return review(key);
      }),
    observe: inTurn,
    deadline,
    hasPending: () => rows.pending().length > 0,
    reviewPending: () =>
      rows
        .pending()
        .filter(({ key }) => !live.has(key) && !settling.has(key))
        .map(({ key, event = 'unknown', node, at }) => ({ key, event, node, at })),
    status(client, id) {
      const row = rows.get(`${client}:${id}`);
      return row ? { status: row.status, result: resultOf(row), seq: row.seq } : null;
    },
    next: rows.next,
  };
  return journal;
}
