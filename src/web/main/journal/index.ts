// Every input of a browser acts once, also when its answer is lost, the browser sends it again or the server dies. What
// has begun and was never confirmed is not repeated: it holds up all others until the user has looked at the page.
import { within } from '../../../base/clock.ts';
import { isRecord } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import type { Services } from '../../../base/main/services.ts';
import { createQueue } from '../../../base/queue.ts';
import { CLIENT_ID, validateCommand, validateOperation } from '../../protocol/commands.ts';
import type { WebCommand } from '../../records.ts';
import { CalledOff } from '../gateway/failure.ts';
import type { InputSteps, Journal } from '../ports.ts';
import { ensurePrivateFolder } from '../private-folder.ts';
import { waits } from '../waits.ts';
import { openRows } from './rows.ts';
import { createBarriers, createDigest, type Row } from './stored.ts';

interface JournalOptions {
  services: Pick<Services, 'fs' | 'clock' | 'platform'>;
  folder: string;
  epoch: string;
  /** Called when an input takes so long that the page must hang. */
  onTimeout(): void;
}

/**
 * How many tabs get their last answer once more: those that acted last. What was typed in others is not held any
 * longer.
 */
const ANSWERS_KEPT = 20;

/**
 * A result as the journal keeps it. What the user writes may be a secret, and only the tab that sent it needs it back.
 */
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
  /** The inputs whose effects still run. */
  const live = new Set<string>();
  /** The inputs in hand now. */
  const settling = new Set<string>();
  /** The last input of each client with all that it was answered: the answer may be lost. Who acted last comes last. */
  const answers = new Map<string, { key: string; result: unknown }>();
  void inTurn(rows.tidy);

  async function deadline<Result>(work: Promise<Result>): Promise<Result> {
    const late = Symbol('late');
    const outcome = await within(clock, waits.effect, work, late);
    if (outcome !== late) return outcome as Result;
    onTimeout();
    throw new Error('operation deadline exceeded; review pending effects');
  }

  function keepAnswer({ client, key }: Row, result: unknown): void {
    answers.delete(client);
    answers.set(client, { key, result });
    const [oldest = ''] = answers.keys();
    if (answers.size > ANSWERS_KEPT) answers.delete(oldest);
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

  function repeats(client: string, inputs: WebCommand[]): unknown[] {
    const results: unknown[] = [];
    for (const input of inputs) {
      const row = rows.get(`${client}:${input.id}`);
      if (!row) break;
      results.push(repeated(row, JSON.stringify(input)));
    }
    return results;
  }

  /** Runs what an input does. A late end is waited for before anybody reviews it. */
  function run<Result>(key: string, effect: () => Promise<Result>): Promise<Result> {
    live.add(key);
    const running = Promise.resolve()
      .then(effect)
      .finally(() => live.delete(key));
    return deadline(running);
  }

  /** The row of an input that may act. Throws when it may not, and nothing has been written down then. */
  async function admit(client: string, input: WebCommand, validate: () => Promise<unknown>): Promise<Row> {
    const { id, seq, event, node, epoch } = input;
    if (epoch !== journal.epoch) throw new Error('stale epoch');
    if (seq !== rows.next(client)) throw new Error('sequence gap');
    await deadline(validate());
    const hash = digest(JSON.stringify(input));
    return { key: `${client}:${id}`, client, seq, hash, epoch, event, node, status: 'pending', at: clock.now() };
  }

  /** The row of an input that is never run again. */
  const closed = (row: Row): Row => ({
    ...row,
    status: 'reviewed',
    reviewedAt: clock.now(),
    result: { repeated: false },
  });

  /**
   * Does inputs one after the other. The row that confirms one is written together with the one that notes the next,
   * and the last only when all is saved. So a crash on the way always leaves one that asks the user to look.
   */
  async function perform<Result>(client: string, inputs: WebCommand[], steps: InputSteps<Result>): Promise<Result[]> {
    if (!CLIENT_ID.test(client)) throw new Error('invalid client');
    const results = repeats(client, inputs) as Result[];
    if (results.length > 0) return results;
    if (rows.pending().length > 0) throw new Error('ambiguous earlier command; reconciliation required');
    let last: Row | undefined;
    let calledOff: CalledOff | undefined;
    const confirmed = () =>
      last ? [{ ...last, status: 'committed', result: withoutWords(results.at(-1)) } as Row] : [];
    try {
      for (const input of inputs) {
        try {
          const row = await admit(client, input, () => steps.validate(input));
          settling.add(row.key);
          await rows.append(...confirmed(), row);
          last = row;
        } catch (refusal) {
          if (!last) throw refusal;
          break;
        }
        try {
          results.push(await run(last.key, () => steps.act(input)));
        } catch (failure) {
          if (!(failure instanceof CalledOff)) throw failure;
          // The inputs before this one still have to be saved.
          calledOff = failure;
          break;
        }
      }
      if (!last) return results;
      if (steps.save && results.length > 0) {
        const saved = await run(last.key, steps.save);
        results.push({ ...results.pop(), ...saved } as Result);
      }
      await rows.append(...(calledOff ? [closed(last)] : confirmed()));
      if (calledOff && results.length === 0) throw calledOff;
      if (!calledOff) keepAnswer(last, results.at(-1));
      void inTurn(rows.tidy);
      return results;
    } finally {
      for (const { id } of inputs) settling.delete(`${client}:${id}`);
    }
  }

  const performOne = async <Result>(client: string, input: () => WebCommand, steps: InputSteps<Result>) =>
    (await inTurn(() => perform(client, [input()], steps)))[0] as Result;

  async function review(key: string): Promise<void> {
    const row = rows.get(key);
    if (!row) throw new Error('unknown command');
    if (row.status === 'reviewed') return;
    if (row.status === 'committed') throw new Error('command is already committed');
    if (live.has(key)) throw new Error('original effect is still running');
    const reviewed = closed(row);
    // This comes first, so that no later start asks once more for what has left the journal by then.
    if (row.event === 'recovery') barriers.settle(reviewed);
    await rows.append(reviewed);
  }

  const journal: Journal = {
    epoch,
    execute: (client, command, steps) => performOne(client, () => validateCommand(command), steps),
    executeOperation: (client, operation, steps) => performOne(client, () => validateOperation(operation), steps),
    executeAll: (client, commands, steps) => inTurn(() => perform(client, commands.map(validateCommand), steps)),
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
      // When several came in one go, one before it may wait for a review.
      const row = rows.get(`${client}:${id}`) ?? rows.pending().find((one) => one.client === client);
      return row ? { status: row.status, result: resultOf(row), seq: row.seq } : null;
    },
    next: rows.next,
  };
  return journal;
}
