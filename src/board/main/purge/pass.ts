// One pass over the trash, and the chain that keeps two of them from running at once.

import { dirname } from 'node:path';
import { attemptAsync } from '../../../base/answer.ts';
import { flushAsync, flushFolderAsync } from '../../../base/main/flush.ts';
import { createQueue } from '../../../base/queue.ts';
import type { MainContext } from '../../../bridge/main/context.ts';
import type { StoredChats } from '../../../conversations/main/ports.ts';
import { dataRoot } from '../../../workspaces/main/index.ts';
import type { PurgeReport } from '../../channels.ts';
import { cardIds } from '../../document.ts';
import { lapidasVencidas, tombstonesOf } from '../../trash.ts';
import type { BoardFolder, BoardRead } from '../folder.ts';
import { emptying, purgaVencidasDurable } from './durable.ts';

export interface PassList extends PurgeReport {
  /** How much of it is news. */
  nuevos: number;
}

export interface Passes {
  /** Appends a pass to the chain. Its failure reaches the caller alone. */
  kbPurgaEnSerie(): Promise<PassList>;
  /** Whether a pass has work to do even without a tombstone. */
  isOwed(): boolean;
}

/** The cards that the register never empties. One with a tombstone goes through its own confirmation. */
const aliveOrInTrash = (board: unknown) => new Set([...cardIds(board), ...tombstonesOf(board).keys()]);

export function createPasses({ services, modes }: MainContext, folder: BoardFolder, chats: StoredChats): Passes {
  /** Card id to the value of the one tombstone that its purge was confirmed for. */
  const confirmed = new Map<string, unknown>();
  /** Cards emptied through the register, and not yet known to be so on disk. */
  const unwritten = new Set<string>();
  let reportedIncoherent = new Set<string>();
  let photosDirty = false;
  let chatsLost = false;
  const inTurn = createQueue();

  const latest = () => folder.known?.board;
  const writeFailed = () => chatsLost || chats.convWriteFailed() || chats.isReadOnly();

  async function load(): Promise<BoardRead> {
    const read = await folder.readBoard();
    if (!read.value) return read;
    for (const id of lapidasVencidas(read.value, services.clock.now())) folder.purged.add(id);
    const tombstones = tombstonesOf(read.value);
    for (const [id, mark] of confirmed) if (tombstones.get(id) !== mark) confirmed.delete(id);
    return read;
  }

  async function waitForDevice(): Promise<void> {
    await chats.convFlushedRef();
    // Asked at once: a write that starts during the flushes would hide this one's failure.
    chatsLost = chats.convWriteFailed();
    if (modes.ZUV_WEB_MODE) return;
    const file = dataRoot.convFile ?? '';
    await flushAsync(services.fs, file);
    await flushFolderAsync(services, dirname(file));
  }

  async function emptyRegistered(board: unknown): Promise<void> {
    const kept = aliveOrInTrash(board);
    const ids = new Set([...folder.purged].filter((id) => !kept.has(id)));
    if (ids.size === 0 || (await chats.editEach(emptying(ids, latest, aliveOrInTrash))) === 0) return;
    for (const id of ids) unwritten.add(id);
  }

  /** Empties the cards that were purged earlier, and answers those whose husks have now reached the disk. */
  async function applyRegister(): Promise<string[]> {
    const { ok, value } = await load();
    let unapplied = folder.registerIsNew;
    // Cleared before the waits, so that a register that arrives during them is not taken for applied.
    folder.registerIsNew = false;
    try {
      const loaded = chats.isLoaded();
      if (value && loaded) await emptyRegistered(value);
      if (unwritten.size > 0) {
        chats.writeConvFull();
        await waitForDevice();
        if (writeFailed()) return [];
      }
      if (ok && loaded) unapplied = false;
      const written = [...unwritten];
      unwritten.clear();
      return written;
    } finally {
      folder.registerIsNew ||= unapplied;
    }
  }

  function expiredMarks(board: unknown): Map<string, unknown> {
    const tombstones = tombstonesOf(board);
    return new Map(lapidasVencidas(board, services.clock.now()).map((id) => [id, tombstones.get(id)]));
  }

  /**
   * Confirms the purge of emptied cards. A card that was restored and deleted again during the waits has another mark,
   * and its own two days.
   */
  async function confirm(emptied: string[], marks: Map<string, unknown>): Promise<Omit<PassList, 'registro'>> {
    const board = (await load()).value;
    const alive = new Set(cardIds(board));
    const expired = expiredMarks(board);
    const incoherentes = [...expired.keys()].filter((id) => alive.has(id));
    for (const id of incoherentes) confirmed.delete(id);
    const fresh = new Set(emptied.filter((id) => marks.has(id) && expired.get(id) === marks.get(id) && !alive.has(id)));
    // The report of an earlier pass may have reached no page.
    const repeats = [...expired.keys()].filter((id) => confirmed.has(id));
    for (const id of fresh) confirmed.set(id, marks.get(id));
    const ids = [...fresh, ...repeats];
    const nuevos = fresh.size + incoherentes.filter((id) => !reportedIncoherent.has(id)).length;
    reportedIncoherent = new Set(incoherentes);
    const marcas = Object.fromEntries(ids.map((id) => [id, confirmed.get(id)]));
    return { ids, marcas, incoherentes, nuevos, bloqueada: fresh.size === 0 && chats.isReadOnly() && expired.size > 0 };
  }

  async function kbPurgaVencidas(): Promise<PassList> {
    if (!chats.isLoaded() && !chats.isReadOnly()) await attemptAsync(() => chats.loadWithoutPage());
    const marks = expiredMarks((await load()).value);
    const registered = (await attemptAsync(applyRegister)) ?? [];
    const emptied = await purgaVencidasDurable({
      load,
      latest,
      convs: (edit) => chats.editEach(edit),
      escribir: () => chats.writeConvFull(),
      esperar: waitForDevice,
      fallo: writeFailed,
      soloLectura: () => chats.isReadOnly(),
      cargados: () => chats.isLoaded(),
      confirmadas: confirmed,
      now: services.clock.now(),
    });
    const list = await confirm(emptied, marks);
    // The page applies these without marks, so one that came back and was deleted again would lose its two days.
    const kept = aliveOrInTrash(latest());
    return { ...list, registro: registered.filter((id) => !kept.has(id)) };
  }

  return {
    kbPurgaEnSerie() {
      return inTurn(async () => {
        const list = await kbPurgaVencidas();
        photosDirty = !(await attemptAsync(() => folder.ask('purgaRecuerdo', [...list.ids, ...list.registro])));
        return list;
      });
    },
    isOwed: () => unwritten.size > 0 || photosDirty || folder.registerIsNew,
  };
}
