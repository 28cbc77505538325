// What an earlier start has left in the journal's folder.
import { createHmac } from 'node:crypto';
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { isRecord, parseJson } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { readFileBufStrict, readJsonBounded } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { GiB, KiB } from '../../../base/sizes.ts';
import { randomToken, TOKEN } from '../gateway/sessions.ts';
import type { StoredInput } from '../ports.ts';

export interface Row extends Pick<StoredInput, 'status' | 'seq'> {
  /** The client's id, a colon, and the input's id. */
  key: string;
  client: string;
  hash: string;
  epoch: string;
  event: string;
  node: string;
  at: number;
  reviewedAt?: number;
  result?: unknown;
}

type Digest = (data: string | Buffer) => string;

/** What could not be read of a journal, with the row by which the user is asked to look at the page. */
interface Barrier {
  tailHash: string;
  originalBase64: string;
  record: Row;
}

interface StoredJournal {
  rows: Row[];
  sequences: Record<string, number>;
  /** The row that asks the user to look at the page, after a line that could not be read. */
  barrier?: Row;
  /** True when the file holds something that cannot be read, and has to be written anew. */
  isDamaged: boolean;
  size: number;
}

const NEWLINE = 0x0a;

const writeJson = (fs: FileSystem, file: string, value: unknown) =>
  writeFileWhole(fs, file, JSON.stringify(value), PRIVATE);

/** Makes what digests an input's text, as its row has it. Nobody can guess from that what was typed. */
export function createDigest(fs: FileSystem, folder: string): Digest {
  const file = join(folder, 'digest-key.json');
  let key = readJsonBounded(fs, file, KiB);
  if (typeof key !== 'string' || !TOKEN.test(key)) {
    // Without the old key, repeats of earlier inputs count as others. They are refused, and never run again.
    key = randomToken();
    writeJson(fs, file, key);
  }
  return (data) => `hmac-sha256:${createHmac('sha256', String(key)).update(data).digest('hex')}`;
}

export function createBarriers(fs: FileSystem, folder: string, digest: Digest) {
  const file = join(folder, 'torn-recovery.json');
  /** A barrier that a full disk did not take yet. */
  let unsaved: Barrier | undefined;

  function read(): Barrier | undefined {
    const stored = parseJson(readFileBufStrict(fs, file, GiB)?.toString());
    return isRecord(stored) && isRow(stored.record) ? (stored as unknown as Barrier) : undefined;
  }

  /** Writes the barrier. Until then the journal must stay as it is: nothing else holds what could not be read of it. */
  function save(): void {
    if (unsaved) writeJson(fs, file, unsaved);
    unsaved = undefined;
  }

  return {
    save,
    read: () => read()?.record,

    /**
     * Makes the row that asks the user to look. The same file gets the same one as before, so that a crash in between
     * asks him once.
     */
    raise(whole: Buffer, damage: Buffer, epoch: string, at: number): Row {
      const hash = digest(whole);
      const earlier = read()?.record;
      if (earlier?.hash === hash) return earlier;
      const client = `recovery-${randomToken()}`;
      const key = `${client}:${randomToken()}`;
      const record: Row = { key, client, seq: 1, hash, epoch, event: 'recovery', node: 'n0', status: 'pending', at };
      unsaved = { tailHash: sha256Hex(damage), originalBase64: whole.toString('base64'), record };
      // A full disk stops no start: the user is asked all the same.
      attempt(save);
      return record;
    },

    /** Notes that the user has looked, so it is not raised again. */
    settle(record: Row): void {
      save();
      const barrier = read();
      if (barrier?.record.key === record.key) writeJson(fs, file, { ...barrier, record });
    },
  };
}

export type Barriers = ReturnType<typeof createBarriers>;

const isRow = (value: unknown): value is Row =>
  isRecord(value) && typeof value.key === 'string' && typeof value.client === 'string' && Number.isInteger(value.seq);

/**
 * Reads what an earlier start has left. A line that was cut, or that cannot be read, is kept in the barrier, and the
 * rest counts.
 */
export function readJournal(
  fs: FileSystem,
  file: string,
  barriers: Barriers,
  start: { epoch: string; now: number },
): StoredJournal {
  const whole = readFileBufStrict(fs, file, GiB) ?? Buffer.alloc(0);
  const sequences: Record<string, number> = Object.create(null);
  const rows: Row[] = [];
  const damaged: Buffer[] = [];
  for (let at = 0; at < whole.length; ) {
    const end = whole.indexOf(NEWLINE, at);
    const line = whole.subarray(at, end < 0 ? whole.length : end);
    at += line.length + 1;
    const value = end < 0 ? undefined : parseJson(line.toString());
    if (isRow(value)) rows.push(value);
    else if (isRecord(value) && value.checkpoint === 1) Object.assign(sequences, value.sequence);
    else if (line.length > 0) damaged.push(line);
  }
  const isDamaged = damaged.length > 0;
  const barrier = isDamaged ? barriers.raise(whole, Buffer.concat(damaged), start.epoch, start.now) : barriers.read();
  return { rows, sequences, barrier, isDamaged, size: whole.length };
}
