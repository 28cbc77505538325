// Where the server's time goes, for whoever runs it: one row of numbers for each input and each look at the page, while a
// fresh file in the gateway's folder asks for it. Nothing that fails here reaches a browser.
import { join } from 'node:path';
import { promisify } from 'node:util';
import { attempt, attemptAsync } from '../../../base/answer.ts';
import { MINUTE } from '../../../base/durations.ts';
import { isRecord } from '../../../base/json.ts';
import type { FileSystem, Services } from '../../../base/main/services.ts';
import { PRIVATE } from '../../../base/main/write.ts';
import { createQueue } from '../../../base/queue.ts';
import { KiB } from '../../../base/sizes.ts';

/** What each number of a row tells, in its order. Times are in ms; a stage that did not run has -1. */
const ROWS = {
  command: ['kind', 'number', 'start', 'status', 'body', 'prevalidate', 'validate', 'dispatch', 'journal', 'ready'],
  view: [
    ...['kind', 'number', 'start', 'capture', 'sanitize', 'encode', 'length', 'bytes', 'count'],
    ...['clients', 'events', 'full', 'backlogBefore', 'backlogAfter'],
  ],
} as const;

const KINDS = { command: 1, view: 2 } as const;

const COUNTS = ['status', 'length', 'bytes', 'clients', 'events', 'full', 'backlogBefore', 'backlogAfter'];

/** The stages that a browser's tools show, in their order. */
const TOLD = ['body', 'prevalidate', 'validate', 'dispatch', 'journal', 'ready'] as const;

const FLAG_BYTES_MAX = 256;
const LONGEST = 10 * MINUTE;
const ROWS_MAX = 2000;
const BYTES_MAX = 512 * KiB;
const WAITING_MAX = 128;
const PERMISSIONS = 0o777;

type Kind = keyof typeof ROWS;

export type Row<K extends Kind> = Record<(typeof ROWS)[K][number], number>;

function readFlag(fs: FileSystem, file: string): unknown {
  const { O_RDONLY, O_NOFOLLOW, O_NONBLOCK } = fs.constants;
  const fd = fs.openSync(file, O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
  try {
    const status = fs.fstatSync(fd);
    const isPrivate = status.uid === process.getuid?.() && (status.mode & PERMISSIONS) === PRIVATE;
    if (!status.isFile() || status.nlink !== 1 || !isPrivate || status.size > FLAG_BYTES_MAX) return undefined;
    const bytes = Buffer.alloc(FLAG_BYTES_MAX);
    return JSON.parse(bytes.toString('utf8', 0, fs.readSync(fd, bytes)));
  } finally {
    fs.closeSync(fd);
  }
}

/** How long the measuring may last; 0 when nobody has asked for it. */
function timeAskedFor(flag: unknown, now: number): number {
  if (!isRecord(flag) || Object.keys(flag).sort().join() !== 'expiresAt,version' || flag.version !== 1) return 0;
  const left = Number.isSafeInteger(flag.expiresAt) ? (flag.expiresAt as number) - now : 0;
  return left <= LONGEST ? Math.max(0, left) : 0;
}

/** Starts the measuring. Answers nothing unless somebody had asked for it before this start. */
export function createStageDiagnostics({ fs, clock }: Pick<Services, 'fs' | 'clock'>, directory: string) {
  const flag = attempt(() => readFlag(fs, join(directory, 'stage-diagnostics.json')));
  const time = timeAskedFor(flag, clock.now());
  if (time === 0) return undefined;
  // An older output is for somebody who has yet to read it.
  const output = attempt(() => fs.openSync(join(directory, 'stage-diagnostics.ndjson'), 'wx', PRIVATE));
  if (output === undefined) return undefined;
  const append = promisify(fs.appendFile);
  const inTurn = createQueue();
  const begun = clock.monotonic();
  const cancel = clock.after(time, close);
  let isOpen = true;
  let isBroken = false;
  let [samples, rows, bytes, waiting] = [0, 0, 0, 0];

  /** Ends the measuring. What waits is still written. */
  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    cancel();
    void attemptAsync(() => inTurn(() => fs.closeSync(output as number)));
  }

  async function write(line: string): Promise<void> {
    try {
      if (!isBroken) await append(output as number, line);
    } catch {
      isBroken = true;
      close();
    }
    waiting--;
  }

  const now = () => clock.monotonic() - begun;

  function record(row: Row<'command'> | Row<'view'>): void {
    if (!isOpen || waiting >= WAITING_MAX || rows >= ROWS_MAX) return;
    const line = `${JSON.stringify(Object.values(row))}\n`;
    bytes += line.length;
    if (bytes > BYTES_MAX) {
      close();
      return;
    }
    rows++;
    waiting++;
    void inTurn(() => write(line));
  }

  return {
    /** The time since it began, in ms. */
    now,
    record,
    close,

    /** Begins a new row; nothing when the time is over. */
    begin<K extends Kind>(kind: K): Row<K> | undefined {
      if (!isOpen) return undefined;
      const stages = ROWS[kind].map((name) => [name, COUNTS.includes(name) ? 0 : -1]);
      return { ...Object.fromEntries(stages), kind: KINDS[kind], number: ++samples, start: now() };
    },

    /** Ends an input's row. Answers what the response's `Server-Timing` tells. */
    command(row: Row<'command'>, status: number): string {
      if (!isOpen) return '';
      Object.assign(row, { status, ready: now() - row.start });
      record(row);
      const told = TOLD.filter((name) => row[name] >= 0);
      return told.map((name) => `zuv_${name};dur=${row[name].toFixed(3)}`).join(', ');
    },
  };
}

export type StageDiagnostics = NonNullable<ReturnType<typeof createStageDiagnostics>>;
