import { join } from 'node:path';
import { attempt, attemptAsync, messageOf } from '../../base/answer.ts';
import type { Services } from '../../base/main/services.ts';
import { applyChange, createEdits, lineOfChange, replayLog } from '../../base/main/storage-log.ts';
import type { StorageChange } from '../../base/storage.ts';
import type { TextParts } from '../../base/text-changes.ts';
import type { PageStorage } from '../page-storage.ts';
import { waits } from './waits.ts';

const SLACK = 2 ** 20;

/** The desktop's page storage: a log with one change a line, rewritten when most of it is out of date. */
export interface StorageLog extends PageStorage {
  read(): [key: string, value: string][];
  change(change: StorageChange): void;
  edit(key: string, parts: TextParts): void;
}

export const storageLogOf = (profile: string) => join(profile, 'page-storage.log');

export function createPageStorage({ fs, clock }: Pick<Services, 'fs' | 'clock'>, profile: string): StorageLog {
  const file = storageLogOf(profile);
  const items = new Map<string, string>();
  const edits = createEdits(items);
  /** Lines that are not in the file yet, by their key. */
  const unwritten = new Map<string | undefined, string>();
  let loaded = false;
  /** False while the file may hold something that `items` lacks. */
  let replaceable = false;
  let endsTorn = false;
  let failing = false;
  let logSize = 0;
  let compactSize = 0;
  /** What was appended to the old log while it is rewritten. */
  let meanwhile: string[] | undefined;
  let flushDue = false;

  function load(): void {
    if (loaded) return;
    loaded = true;
    try {
      const bytes = fs.readFileSync(file);
      const { size, isDamaged } = replayLog(bytes, items, edits);
      if (isDamaged) fs.copyFileSync(file, `${file}.damaged-${clock.now()}`);
      if (size < bytes.length) fs.truncateSync(file, size);
      logSize = size;
      for (const [key, value] of items) compactSize += key.length + value.length;
      replaceable = true;
      if (isDamaged) void compact();
    } catch (failure) {
      replaceable = (failure as NodeJS.ErrnoException).code === 'ENOENT';
      endsTorn = !replaceable;
      if (!replaceable) console.error(`Page storage could not be read and is left as it is: ${messageOf(failure)}`);
    }
  }

  async function compact(): Promise<void> {
    const draft = `${file}.new`;
    // The next edits stand in both logs, and only the old one has those before.
    edits.settleAll();
    const entries = [...items];
    function* lines() {
      for (const entry of entries) yield lineOfChange(entry);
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

  function put(key: string | undefined, line: string): void {
    unwritten.set(key, line);
    write();
    if (replaceable && !meanwhile && logSize > 2 * compactSize + SLACK) void compact();
  }

  function change(news: StorageChange): void {
    load();
    applyChange(items, news);
    if (news.length === 0) unwritten.clear();
    edits.forget(news[0]);
    put(news[0], lineOfChange(news));
  }

  return {
    prepare: load,
    read() {
      load();
      edits.settleAll();
      return [...items];
    },
    change,
    edit(key, parts) {
      load();
      const line = lineOfChange([key, parts, edits.nameOf(key)]);
      edits.edit(key, parts, line);
      if (!unwritten.has(key)) put(key, line);
      if (!unwritten.has(key)) return;
      // Nobody knows how much of a refused line is in the file, so the whole value takes its place.
      edits.settle(key);
      change([key, items.get(key) ?? '']);
    },
    flush() {
      write();
      // Earlier versions know no edits.
      edits.settleAll();
      for (const key of edits.keys()) unwritten.set(key, lineOfChange([key, items.get(key) ?? '']));
      edits.forget(undefined);
      write();
    },
  };
}
