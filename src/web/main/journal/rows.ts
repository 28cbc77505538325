// One row for each input, in memory and in a file that a long life does not make longer.
import { join } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import type { Services } from '../../../base/main/services.ts';
import { replaceDurably } from '../../../base/main/write.ts';
import { createLog } from '../durable-file.ts';
import { type Barriers, type Row, readJournal } from './stored.ts';

const ROWS_KEPT = 10_000;
const ROWS_MAX = 12_000;

/** How many rows are made into text at once. */
const SLICE = 500;

const lineOf = (row: object) => `${JSON.stringify(row)}\n`;

function* piecesOf(lines: object[]): Iterable<string> {
  for (let at = 0; at < lines.length; at += SLICE) {
    yield lines
      .slice(at, at + SLICE)
      .map(lineOf)
      .join('');
  }
}

export function openRows(
  services: Pick<Services, 'fs' | 'clock' | 'platform'>,
  folder: string,
  barriers: Barriers,
  epoch: string,
) {
  const file = join(folder, 'commands.jsonl');
  const stored = readJournal(services.fs, file, barriers, { epoch, now: services.clock.now() });
  const sequences = new Map(Object.entries(stored.sequences));
  /** The rows by their keys, in the order in which they came. */
  const rows = new Map<string, Row>();
  const pending = new Set<string>();
  const log = createLog(services, file, stored.size);

  function take(row: Row): void {
    rows.set(row.key, row);
    sequences.set(row.client, Math.max(row.seq, sequences.get(row.client) ?? 0));
    if (row.status === 'pending') pending.add(row.key);
    else pending.delete(row.key);
  }

  stored.rows.forEach(take);
  const { barrier } = stored;
  const isRaised = barrier?.status === 'pending' && !rows.has(barrier.key);
  if (barrier && isRaised) take(barrier);
  /** True when the file must be written anew first: nothing may be written behind a line that cannot be read. */
  let isRewriteDue = stored.isDamaged || isRaised;

  const pendingRows = () => [...pending].flatMap((key) => rows.get(key) ?? []);

  async function compact(): Promise<void> {
    barriers.save();
    const done = [...rows.values()].filter(({ status }) => status !== 'pending').slice(-ROWS_KEPT);
    const kept = [...done, ...pendingRows()];
    const checkpoint = { checkpoint: 1, sequence: Object.fromEntries(sequences) };
    log.replaced(await replaceDurably(services, file, piecesOf([checkpoint, ...kept])));
    isRewriteDue = false;
    rows.clear();
    for (const row of kept) rows.set(row.key, row);
  }

  return {
    get: (key: string): Row | undefined => rows.get(key),
    pending: pendingRows,
    /** The number of the client's next input. */
    next: (client: string): number => (sequences.get(client) ?? 0) + 1,

    /** Writes rows, which are on disk when it resolves. When it rejects, nothing has changed. */
    async append(...added: Row[]): Promise<void> {
      if (isRewriteDue) await compact();
      await log.append(added.map(lineOf).join(''));
      added.forEach(take);
    },

    /** Shortens a journal that has grown long. One that stays long is no reason to refuse an input. */
    async tidy(): Promise<void> {
      if (isRewriteDue || rows.size > ROWS_MAX) await attemptAsync(compact);
    },
  };
}
