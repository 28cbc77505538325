import { attemptAsync } from '../../../base/answer.ts';
import type { Fields } from '../../../base/json.ts';
import { yieldToLoop } from '../../../base/main/loop.ts';
import type { Services } from '../../../base/main/services.ts';
import { KiB, MiB } from '../../../base/sizes.ts';
import { parseFields } from './fields.ts';
import { linesOf } from './lines.ts';
import { waits } from './waits.ts';

const OUTPUT_CAP = 512 * MiB;
const LONG_ROW = 256 * KiB;

async function* capped(chunks: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  let total = 0;
  for await (const chunk of chunks) {
    total += chunk.length;
    if (total > OUTPUT_CAP) throw new Error('sqlite3 printed more than the safety cap');
    yield chunk;
  }
}

/** Reads the rows as `sqlite3` prints them: its JSON list has one a line, so it is never held or parsed whole. */
async function readRows<T>(output: AsyncIterable<Buffer>, take: (value: Fields) => T[]): Promise<T[]> {
  const taken: T[][] = [];
  for await (const line of linesOf(capped(output))) {
    const pause = () => (line.length > LONG_ROW ? yieldToLoop() : undefined);
    await pause();
    const row = parseFields(line.slice(line.indexOf('{'), line.lastIndexOf('}') + 1));
    await pause();
    taken.push(take(parseFields(row.value)));
  }
  return taken.flat();
}

/**
 * Answers what `take` makes of the JSON in the column `value` of each row. Nothing at all unless the program ran to a
 * good end: it may be missing, and the database may be locked, damaged or without that table.
 */
export async function queryValues<T>(
  { spawn, env, clock }: Services,
  database: string,
  query: string,
  take: (value: Fields) => T[],
): Promise<T[]> {
  const taken = await attemptAsync(async () => {
    const child = spawn('sqlite3', ['-readonly', '-json', database, query], {
      env,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    const exitCode = new Promise((resolve) => child.on('error', resolve).on('close', resolve));
    const end = () => {
      child.kill('SIGKILL');
      child.stdout?.destroy();
    };
    const cancel = clock.after(waits.sqliteQuery, end);
    try {
      const rows = await readRows(child.stdout, take);
      return (await exitCode) === 0 ? rows : [];
    } finally {
      cancel();
      end();
    }
  });
  return taken ?? [];
}
