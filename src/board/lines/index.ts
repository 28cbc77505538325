import type { Clock } from '../../base/clock.ts';
import type { KeyValueStorage } from '../../base/storage.ts';
import type { BoardSession } from '../session/index.ts';

export interface LinePorts {
  session: BoardSession;
  clock: Clock;
  /** Holds the manager's history. */
  storage: KeyValueStorage;
  /** Which of these keys a stored message carries. Rejects, or answers `ok` false, when nothing could be read. */
  convLinesOnDisk(keys: string[]): Promise<{ ok: boolean; lines: string[] }>;
  repaint(): void;
}

/** Ties a card's answer to its line in the chat once that line is on disk. */
export interface AnswerLines {
  kbConfirmaLineaDeTarjetas(keys: string | readonly string[]): void;
  kbCuraTarjetasPendientes(): Promise<void>;
  /** A chat was written. */
  kbTrasEscribir(chatKey: string): void;
  /** The check that runs, if one does. */
  pendingLineCheck(): Promise<void> | null;
}

export function createAnswerLines(_ports: LinePorts): AnswerLines {
  return {
    kbConfirmaLineaDeTarjetas() {},
    kbCuraTarjetasPendientes: async () => {},
    kbTrasEscribir() {},
    pendingLineCheck: () => null,
  };
}
