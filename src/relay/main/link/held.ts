// The answers that the web server has not confirmed. Those of the main process outlive the engine, encrypted: a reply
// may hold a credential that is on its way into the vault.
import { join } from 'node:path';
import { attempt, attemptAsync, messageOf } from '../../../base/answer.ts';
import { within } from '../../../base/clock.ts';
import { isRecord, parseJson, parseJsonList } from '../../../base/json.ts';
import { sha256Hex } from '../../../base/main/hash.ts';
import { readFileBounded, readFileBufBounded } from '../../../base/main/read.ts';
import { PRIVATE_FOLDER, replaceDurably } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { Secrets } from '../../../vault/main/index.ts';
import { waits } from '../../waits.ts';

const HELD_MAX = 20_000;
const FILE_CAP = 64 * MiB;
const ENDING = '.json';

export type HeldSecrets = Pick<Secrets, 'zuvEncrypt' | 'zuvDecrypt'>;

export interface Held {
  ids(): string[];
  /** The answer as JSON; undefined when none is held. */
  get(id: string): string | undefined;
  hold(id: string, text: string): void;
  /**
   * Writes an answer to the disk. Tells whether it outlives the engine from then on. It is held only afterwards: nobody
   * has it before the disk.
   */
  store(id: string, text: string): Promise<boolean>;
  /** Settles once no answer is on its way to the disk. For an end of this process. */
  settled(): Promise<void>;
  release(id: string): void;
  /** Whether the answer was dropped unconfirmed, because too many were held. */
  isLost(id: string): boolean;
}

function fileNameOf(id: string): string {
  const safe = id.replace(/[^A-Za-z0-9-]/g, '_');
  // Ids that differ only in other characters must not share a file.
  return (safe === id ? id : `${safe}_${sha256Hex(id).slice(0, 16)}`) + ENDING;
}

function idOf(frame: unknown): string | undefined {
  return isRecord(frame) && frame.t === 'result' && typeof frame.id === 'string' ? frame.id : undefined;
}

export async function openHeld(context: MainContext, secrets: HeldSecrets): Promise<Held> {
  const { services, profile, shell, logError } = context;
  const { fs, clock } = services;
  const folder = join(profile, 'relay-unacked');
  const pendFile = (id: string) => join(folder, fileNameOf(id));
  /** The answers by their ids, oldest first. */
  const unacked = new Map<string, string>();
  const lost = new Set<string>();
  const storing = new Set<Promise<boolean>>();

  async function write(id: string, text: string): Promise<void> {
    const bytes = secrets.zuvEncrypt(text);
    // The next engine would not read so large a file.
    if (bytes.length > FILE_CAP) throw new Error(`it has ${bytes.length} bytes`);
    await replaceDurably(services, pendFile(id), [bytes]);
  }

  async function tryWrite(id: string, text: string): Promise<boolean> {
    try {
      await write(id, text);
      return true;
    } catch (failure) {
      logError(`an answer for the web server is kept in memory alone: ${messageOf(failure)}`);
      return false;
    }
  }

  function release(id: string): void {
    if (unacked.delete(id)) attempt(() => fs.rmSync(pendFile(id), { force: true }));
  }

  async function load(name: string): Promise<void> {
    const file = join(folder, name);
    const bytes = readFileBufBounded(fs, file, FILE_CAP);
    const text = bytes && (secrets.zuvDecrypt(bytes) ?? undefined);
    const plain = text ?? bytes?.toString();
    const id = idOf(parseJson(plain));
    if (id === undefined || plain === undefined) return;
    unacked.set(id, plain);
    if (text !== undefined && name === fileNameOf(id)) return;
    // An older version wrote it, in the clear or under another name.
    await write(id, plain);
    if (name !== fileNameOf(id)) fs.rmSync(file);
  }

  async function loadOldList(): Promise<void> {
    const file = folder + ENDING;
    const read = readFileBounded(fs, file, FILE_CAP);
    if (!read.ok) return;
    for (const frame of parseJsonList(read.text) ?? []) {
      const id = idOf(frame);
      if (id === undefined) continue;
      unacked.set(id, JSON.stringify(frame));
      await write(id, JSON.stringify(frame));
    }
    fs.rmSync(file);
  }

  fs.mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER });
  for (const name of fs.readdirSync(folder)) {
    if (name.endsWith(ENDING)) await attemptAsync(() => load(name));
    // What is left is half a write, from a crash.
    else attempt(() => fs.rmSync(join(folder, name), { recursive: true }));
  }
  await attemptAsync(loadOldList);

  async function allStored(): Promise<void> {
    // Others may come meanwhile.
    while (storing.size > 0) await Promise.all(storing);
  }

  /** Waits for the answers on their way to the disk: without its answer, a turn would be asked for and paid again. */
  const settled = () => within(clock, waits.answersAtQuit, allStored(), undefined);
  shell.lifecycle.willQuit(settled);

  return {
    ids: () => [...unacked.keys()],
    get: (id) => unacked.get(id),
    hold(id, text) {
      unacked.set(id, text);
      for (const oldest of unacked.keys()) {
        if (unacked.size <= HELD_MAX) break;
        release(oldest);
        lost.add(oldest);
      }
    },
    store(id, text) {
      const stored = tryWrite(id, text);
      storing.add(stored);
      return stored.finally(() => storing.delete(stored));
    },
    settled,
    release,
    isLost: (id) => lost.has(id),
  };
}
