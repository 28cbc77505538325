// Which vault shares this installation takes part in, and which it never imports again. Both files lie beside the vault.
// A change is a read and a save with no wait between them: what was read before a wait may have changed since.
import { isRecord, parseJson } from '../../../base/json.ts';
import { isEncryptedStore } from '../../../base/main/encrypted/format.ts';
import { readFileBufStrict } from '../../../base/main/read.ts';
import type { Services } from '../../../base/main/services.ts';
import { createSmallDocument, type SmallDocument } from '../../../base/main/two-copy-small.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { KnownEntry, VaultShareRecord, VaultShares } from '../../shares/records.ts';
import type { Secrets } from '../secrets.ts';
import { pendingKey } from './records.ts';

const CAP = 8 * MiB;
const UNREADABLE = 'El estado de la bóveda compartida está dañado o no se puede leer; se mantiene intacto.';
const IGNORED_DAMAGED = 'El índice de credenciales ignoradas está dañado; se mantiene intacto.';
const DATA_KEY = /^[A-Za-z\d+/]+={0,2}$/;

/** The map as the file has it. Any text may be a key, "__proto__" included. */
type Stored = Record<string, VaultShareRecord>;

type Times = Record<string, number>;

/** The two files. Everything here throws when they cannot be read, and then they stay as they are. */
export interface ShareFiles {
  /** Reads the shares. The map is the caller's own. */
  vaultShares(): VaultShares;
  /** Saves the shares, if anything has changed. */
  saveVaultShares(shares: VaultShares): true;
  /** The ids of the shares that this installation left or saw end. */
  vaultIgnored(): string[];
  vaultIgnore(shareId: string): true;
}

function faultOf(stored: unknown): string | undefined {
  if (!isRecord(stored)) return 'formato raíz inválido';
  for (const [key, record] of Object.entries(stored)) {
    if (key === '' || !isRecord(record)) return 'registro compartido inválido';
    const { dek } = record;
    if (dek === undefined || dek === null) continue;
    const isKey = typeof dek === 'string' && DATA_KEY.test(dek) && Buffer.from(dek, 'base64').length === 32;
    if (!isKey) return 'DEK compartida inválida';
  }
  return undefined;
}

/** Joins times in the order of the first, so that two computers never write the same thing back and forth. */
function latest(times: Times = {}, others: Times = {}): Times {
  const joined = new Map(Object.entries(times));
  for (const [id, time] of Object.entries(others)) joined.set(id, Math.max(time, joined.get(id) ?? 0));
  return Object.fromEntries(joined);
}

/** Joins what is known of entries. One that lies under a name of its own stays apart from the one that has its name. */
function joinEntries(entries: KnownEntry[], others: KnownEntry[]): KnownEntry[] {
  const theirs = new Map(others.map((entry) => [entry.id, entry]));
  const joined = entries.map((entry) => (entry.here ? entry : { ...entry, ...theirs.get(entry.id) }));
  const ids = new Set(entries.map(({ id }) => id));
  return [...joined, ...others.filter(({ id }) => !ids.has(id))];
}

/** Joins two records. What was once accepted, deleted or left stays so, whichever of them is the newer. */
function joinRecords(a: VaultShareRecord, b: VaultShareRecord): VaultShareRecord {
  const [older, newer] = (b.rev ?? 0) > (a.rev ?? 0) ? [a, b] : [b, a];
  const joined = { ...newer };
  if (older.lastIds) joined.lastIds = joinEntries(newer.lastIds ?? [], older.lastIds);
  if (older.deadAt) joined.deadAt = latest(newer.deadAt, older.deadAt);
  if (older.maxRev) joined.maxRev = Math.max(older.maxRev, newer.maxRev ?? 0);
  if (older.leaving) joined.leaving = true;
  if (older.removing) joined.removing = true;
  return joined;
}

/** Joins another computer's file with what was known. That one lacks or ended some shares: the next pass finds out. */
function joinShares(onDisk: Stored, known: Stored, ignored: string[]): Stored {
  const shares = new Map(Object.entries(onDisk));
  for (const [key, record] of Object.entries(known)) {
    const theirs = shares.get(key);
    if (theirs) shares.set(key, joinRecords(theirs, record));
    else if (!ignored.includes(key)) shares.set(key, record);
  }
  for (const key of shares.keys()) shares.delete(pendingKey(key));
  return Object.fromEntries(shares);
}

export function createShareFiles(
  services: Pick<Services, 'fs' | 'platform' | 'clock'>,
  secrets: Pick<Secrets, 'files' | 'requireRoot' | 'zuvEncrypt' | 'zuvDecrypt'>,
): ShareFiles {
  const { fs } = services;
  const ignored = new Set<string>();
  let shares: SmallDocument<Stored> | undefined;

  /** Opens the file once the data root is known, which stays the same until a relaunch. */
  function openShares(): SmallDocument<Stored> {
    secrets.requireRoot();
    shares ??= createSmallDocument<Stored>(services, {
      file: secrets.files().shares,
      cap: CAP,
      valid: (value): value is Stored => faultOf(value) === undefined,
      empty: () => ({}),
      codec: {
        generationKey: '_zuvVaultSharesGen',
        seal: secrets.zuvEncrypt,
        open: (content) => secrets.zuvDecrypt(content) ?? content.toString('utf8'),
        isOld: (content) => !isEncryptedStore(content),
      },
      unreadable: UNREADABLE,
      merge: (onDisk, known) => joinShares(onDisk, known, vaultIgnored()),
    });
    return shares;
  }

  function readIgnored(): string[] {
    secrets.requireRoot();
    const bytes = readFileBufStrict(fs, secrets.files().ignoredShares, CAP);
    const ids = bytes ? parseJson(bytes.toString('utf8')) : [];
    if (!Array.isArray(ids) || !ids.every((id) => typeof id === 'string' && id)) throw new Error(IGNORED_DAMAGED);
    return ids;
  }

  /** The ignored shares. Another computer's list may have taken this one's place, but what was ignored stays so. */
  function vaultIgnored(): string[] {
    for (const id of readIgnored()) ignored.add(id);
    return [...ignored];
  }

  return {
    vaultShares: () => new Map(Object.entries(openShares().read())),
    saveVaultShares(map) {
      const stored = Object.fromEntries(map);
      const fault = faultOf(stored);
      if (fault) throw new Error(fault);
      openShares().save(stored);
      return true;
    },
    vaultIgnored,
    vaultIgnore(shareId) {
      // An empty id would make the whole list unreadable.
      if (!shareId) return true;
      const ids = new Set([...vaultIgnored(), shareId]);
      if (ids.size === new Set(readIgnored()).size) return true;
      writeFileWhole(fs, secrets.files().ignoredShares, JSON.stringify([...ids]), PRIVATE);
      ignored.add(shareId);
      return true;
    },
  };
}
