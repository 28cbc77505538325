import { join } from 'node:path';
import { attempt, attemptAsync, messageOf } from '../../base/answer.ts';
import type { Services } from '../../base/main/services.ts';
import type { StorageChange } from '../wire.ts';
import { waits } from './waits.ts';

const SLACK = 2 ** 20;

/** The page's `localStorage` on disk: a log with one change a line, rewritten when most of it is out of date. */
export interface PageStorage {
  /** Reads the log now, so that the page need not wait for it. */
  prepare(): void;
  read(): [key: string, value: string][];
  /** In the file when it returns. What the disk refuses is kept and tried again. */
  change(change: StorageChange): void;
  /** The last try for what the disk refused. */
  flush(): void;
}

export const storageLogOf = (profile: string) => join(profile, 'page-storage.log');

const lineOf = (change: StorageChange) => `${JSON.stringify(change)}\n`;

function isChange(value: unknown): value is StorageChange {
  return Array.isArray(value) && value.length <= 2 && value.every((part) => typeof part === 'string');
}

export function createPageStorage({ fs, clock }: Pick<Services, 'fs' | 'clock'>, profile: string): PageStorage {
  const file = storageLogOf(profile);
  const items = new Map<string, string>();
  /** Lines that are not in the file yet, by their key. */
  const unwritten = new Map<string | undefined, string>();
  let loaded = false;
  /** False while the file may hold something that `items` lacks. */
  let replaceable = false;
  let endsTorn = false;
  let failing = false;
  let logSize = 0;
  let compactSize = 0;
  /** While the log is rewritten: what was appended to the old one meanwhile. */
  let meanwhile: string[] | undefined;
  let flushDue = false;

  function apply([key, value]: StorageChange): void {
    if (key === undefined) items.clear();
    else if (value === undefined) items.delete(key);
    else items.set(key, value);
  }

  function load(): void {
    if (loaded) return;
    loaded = true;
    try {
      const bytes = fs.readFileSync(file);
      const whole = bytes.lastIndexOf('\n') + 1;
      const lines = bytes.toString('utf8', 0, whole).split('\n').filter(Boolean);
      const changes = lines.map((line) => attempt(() => JSON.parse(line))).filter(isChange);
      changes.forEach(apply);
      const damaged = changes.length < lines.length || (whole < bytes.length && bytes[whole] !== '['.charCodeAt(0));
      if (damaged) fs.copyFileSync(file, `${file}.damaged-${clock.now()}`);
      if (whole < bytes.length) fs.truncateSync(file, whole);
      logSize = whole;
      for (const [key, value] of items) compactSize += key.length + value.length;
      replaceable = true;
      if (damaged) void compact();
    } catch (failure) {
      replaceable = (failure as NodeJS.ErrnoException).code === 'ENOENT';
      endsTorn = !replaceable;
      if (!replaceable) console.error(`Page storage could not be read and is left as it is: ${messageOf(failure)}`);
    }
  }

  async function compact(): Promise<void> {
    const draft = `${file}.new`;
    const entries = [...items];
    function* lines() {
      for (const entry of entries) yield lineOf(entry);
    }
    meanwhile = [];
    try {
      await fs.promises.writeFile(draft, lines(), { mode: 0o600 });
      await syncToDisk(draft);
      compactSize = fs.statSync(draft).size;
      const tail = Buffer.from(meanwhile.join(''));
      fs.appendFileSync(draft, tail);
      fs.renameSync(draft, file);
      logSize = compactSize + tail.length;
    } catch {
      compactSize = logSize;
      attempt(() => fs.rmSync(draft, { force: true }));
    }
    meanwhile = undefined;
  }

  async function syncToDisk(path: string): Promise<void> {
    const handle = await fs.promises.open(path, 'r+');
    await handle.datasync().finally(() => handle.close());
  }

  function write(): void {
    if (unwritten.size === 0) return;
    const text = [...unwritten.values()].join('');
    try {
      const bytes = Buffer.from(endsTorn ? `\n${text}` : text);
      fs.appendFileSync(file, bytes, { mode: 0o600 });
      logSize += bytes.length;
      meanwhile?.push(text);
      unwritten.clear();
      [endsTorn, failing] = [false, false];
    } catch (failure) {
      if (!failing) console.error(`Page storage could not be written: ${messageOf(failure)}`);
      failing = true;
      endsTorn = !replaceable || attempt(() => fs.truncateSync(file, logSize) ?? true) !== true;
    }
    if (flushDue) return;
    flushDue = true;
    clock.after(waits.storageFlush, () => {
      flushDue = false;
      write();
      void attemptAsync(() => syncToDisk(file));
    });
  }

  return {
    prepare: load,
    read() {
      load();
      return [...items];
    },
    change(change) {
      load();
      apply(change);
      if (change.length === 0) unwritten.clear();
      unwritten.set(change[0], lineOf(change));
      write();
      if (replaceable && !meanwhile && logSize > 2 * compactSize + SLACK) void compact();
    },
    flush: write,
  };
}
