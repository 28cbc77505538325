import { basename, join } from 'node:path';
import { isRecord, textOf } from '../../../base/json.ts';
import { readFileBufStrict } from '../../../base/main/read.ts';
import type { FileSystem } from '../../../base/main/services.ts';
import { writeFileWhole } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import { dataRoot } from '../root.ts';

export interface PurgeRecord {
  /** The working folders of turns that ran at or inside the folder, itself among them. */
  cwds: string[];
  /** The trash entries that this purge owns. Each is written here before it exists. */
  destinos: string[];
  /** The Claude Code sessions found in its transcripts. */
  sids: string[];
  /** Whether the folder has left its place: what lies at its path now is somebody else's. */
  movida: boolean;
  /** Whether the folder is being deleted where it is, because the trash lies on another device. */
  enSitio?: true;
  /** Whether the main process releases and empties it, also after a restart, because nobody will ask for that. */
  completar?: true;
  /** The id of the data root that holds the folder. Records of earlier versions have none. */
  rootId?: string;
}

export type Journals = ReturnType<typeof createJournals>;

const JOURNAL_CAP = 64 * MiB;

export const textsOf = (list: unknown): string[] =>
  Array.isArray(list) ? list.filter((entry) => typeof entry === 'string' && entry !== '') : [];

/** A record of these fields, with its keys in their stored order. */
export function purgeRecordOf(fields: Partial<Record<keyof PurgeRecord, unknown>> = {}): PurgeRecord {
  return {
    cwds: textsOf(fields.cwds),
    destinos: textsOf(fields.destinos),
    sids: textsOf(fields.sids),
    movida: fields.movida === true,
    ...(fields.enSitio === true && { enSitio: true }),
    ...(fields.completar === true && { completar: true }),
    ...(textOf(fields.rootId) && { rootId: textOf(fields.rootId) }),
  };
}

function recordsFrom(stored: unknown): Map<string, PurgeRecord> | undefined {
  if (!isRecord(stored)) return undefined;
  const records = new Map<string, PurgeRecord>();
  for (const [folder, fields] of Object.entries(stored)) {
    if (!isRecord(fields)) return undefined;
    records.set(folder, purgeRecordOf(fields));
  }
  return records;
}

/** A file of the journal. A broken one throws at every use and stays. The memory changes only once the file has. */
function wsJournal<T>(fs: FileSystem, file: string, empty: T, from: (stored: unknown) => T | undefined) {
  let held: T | undefined;
  return {
    read(): T {
      if (held) return held;
      const bytes = readFileBufStrict(fs, file, JOURNAL_CAP);
      held = bytes ? from(JSON.parse(bytes.toString('utf8'))) : empty;
      if (!held) throw new Error(`${basename(file)} no tiene la forma esperada`);
      return held;
    },
    write(value: T, stored: unknown): void {
      writeFileWhole(fs, file, JSON.stringify(stored));
      held = value;
    },
  };
}

/** The list of closed folders and the registry of purges. Each change is on disk when its call returns. */
export function createJournals({ services: { fs }, profile }: MainContext) {
  const closedList = wsJournal<string[]>(fs, join(profile, 'ws-purgadas.json'), [], (stored) =>
    Array.isArray(stored) ? textsOf(stored) : undefined,
  );
  const registry = wsJournal(fs, join(profile, 'ws-purgas-motor.json'), new Map<string, PurgeRecord>(), recordsFrom);

  const isClosed = (folder: string) => closedList.read().includes(folder);
  const writeClosed = (folders: string[]) => closedList.write(folders, folders);
  const writeRecords = (records: Map<string, PurgeRecord>) => registry.write(records, Object.fromEntries(records));

  return {
    /** Throws when either file is broken. */
    check(): void {
      closedList.read();
      registry.read();
    },
    closed: (): readonly string[] => closedList.read(),
    isClosed,
    close(folder: string): void {
      if (!isClosed(folder)) writeClosed([...closedList.read(), folder]);
    },
    release(folder: string): void {
      if (isClosed(folder)) writeClosed(closedList.read().filter((other) => other !== folder));
    },
    records: (): ReadonlyMap<string, Readonly<PurgeRecord>> => registry.read(),
    /** The records whose folders and trash lie in the root in use. The others wait until theirs is open again. */
    recordsHere: () => [...registry.read()].filter(([, { rootId }]) => !rootId || rootId === dataRoot.rootId),
    /** Stores a copy of a record, as one of the root in use, and writes nothing when it equals the stored one. */
    put(folder: string, record: PurgeRecord): void {
      const copy = purgeRecordOf({ ...record, rootId: dataRoot.rootId });
      if (JSON.stringify(copy) === JSON.stringify(registry.read().get(folder))) return;
      writeRecords(new Map(registry.read()).set(folder, copy));
    },
    drop(folder: string): void {
      const records = new Map(registry.read());
      if (records.delete(folder)) writeRecords(records);
    },
  };
}
