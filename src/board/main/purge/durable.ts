// The core of a pass: a card is named as purged only once the chats without it are on the device.
import type { ChatEdit, StoredChats } from '../../../conversations/main/ports.ts';
import { purgaInstantaneas } from '../../purge/walk.ts';
import { keptCards, lapidasVencidas } from '../../trash.ts';
import type { BoardRead } from '../folder.ts';

export interface DurablePurge {
  load(): Promise<BoardRead>;
  /** The newest board in memory. */
  latest(): unknown;
  /** Runs an edit over every stored chat. */
  convs: StoredChats['editEach'];
  escribir(): void;
  /** Ends when the chats are on the device, and rejects on a real fault. */
  esperar(): Promise<void>;
  fallo(): boolean;
  soloLectura(): boolean;
  cargados(): boolean;
  confirmadas: { has(id: string): boolean };
  now: number;
}

/**
 * Empties the snapshots of `ids`, chat by chat. Saves are served between two chats, so a card may come back meanwhile:
 * it then leaves `ids` for good.
 */
export function emptying(ids: Set<string>, latest: () => unknown, keptBy: (board: unknown) => Set<string>): ChatEdit {
  let reading: { board: unknown; kept: Set<string> } | undefined;
  return (chat) => {
    const board = latest();
    if (!reading || reading.board !== board) {
      reading = { board, kept: keptBy(board) };
      for (const id of reading.kept) ids.delete(id);
    }
    return purgaInstantaneas([chat], ids, reading.kept);
  };
}

/** The expired cards whose snapshots are now husks on disk. */
export async function purgaVencidasDurable(purge: DurablePurge): Promise<string[]> {
  const { value } = await purge.load();
  const keptBy = (board: unknown) => keptCards(board, purge.now);
  const kept = keptBy(value);
  const ids = new Set(lapidasVencidas(value, purge.now).filter((id) => !kept.has(id) && !purge.confirmadas.has(id)));
  if (ids.size === 0 || purge.soloLectura() || !purge.cargados()) return [];
  await purge.convs(emptying(ids, purge.latest, keptBy));
  // Also when nothing changed: an earlier pass may have left husks in memory with the file untouched.
  purge.escribir();
  await purge.esperar();
  return purge.fallo() ? [] : [...ids];
}
