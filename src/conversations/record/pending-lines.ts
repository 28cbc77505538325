// Done lines that their chat could not be saved with. They wait in page storage, also while the chat is closed.
import { parseJson, recordOf, recordsOf, textOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { ChatMessage } from '../records.ts';

const KEY = 'lineasPorGuardar';
const LINE_FIELDS = ['appRk', 'appSummary', 'appActions', 'appSoloRegistro'] as const;
const CONTENT_KEPT = 200;

export interface PendingLine {
  rk: string;
  /** The time and the start of the reply that the line belongs under. */
  ts?: number;
  contenido?: string;
  campos?: Pick<ChatMessage, (typeof LINE_FIELDS)[number]>;
}

const readAll = (storage: KeyValueStorage) => new Map(Object.entries(recordOf(parseJson(readStored(storage, KEY)))));

const writeAll = (storage: KeyValueStorage, all: ReadonlyMap<string, unknown>) =>
  writeStored(storage, KEY, JSON.stringify(Object.fromEntries(all)));

/** The line of this reply, by which a reloaded history finds the reply again. */
export function fotoLinea(rk: string, reply: ChatMessage): PendingLine {
  const campos = Object.fromEntries(LINE_FIELDS.flatMap((field) => (field in reply ? [[field, reply[field]]] : [])));
  return { rk, ts: reply.ts, contenido: textOf(reply.content).slice(0, CONTENT_KEPT), campos: structuredClone(campos) };
}

export function pendingLinesOf(storage: KeyValueStorage, convId: string): PendingLine[] {
  return recordsOf(readAll(storage).get(convId)) as unknown as PendingLine[];
}

export function apuntaLineaPendiente(storage: KeyValueStorage, convId: string, line: PendingLine): void {
  const others = pendingLinesOf(storage, convId).filter(({ rk }) => rk !== line.rk);
  writeAll(storage, readAll(storage).set(convId, [...others, line]));
}

export function quitaLineaPendiente(storage: KeyValueStorage, convId: string, rk: string): void {
  const all = readAll(storage);
  if (!all.has(convId)) return;
  const left = recordsOf(all.get(convId)).filter((line) => line.rk !== rk);
  if (left.length > 0) all.set(convId, left);
  else all.delete(convId);
  writeAll(storage, all);
}

/** Drops the pending lines of chats that were deleted. */
export function dropPendingLines(storage: KeyValueStorage, convIds: ReadonlySet<string>): void {
  const all = readAll(storage);
  const gone = [...convIds].filter((id) => all.delete(id));
  if (gone.length > 0) writeAll(storage, all);
}

/**
 * Gives a reply its line, and answers whether the reply was found. A hidden delivery has the time of its visible reply,
 * and never takes the line.
 */
export function aplicaLinea(history: readonly ChatMessage[], rk: string, line: Omit<PendingLine, 'rk'>): boolean {
  const reply = history.findLast(
    ({ role, _hidden, ts, content }) =>
      role === 'assistant' &&
      !_hidden &&
      ts === line.ts &&
      (typeof line.contenido !== 'string' || textOf(content).slice(0, CONTENT_KEPT) === line.contenido),
  );
  if (reply && reply.appRk !== rk) {
    const fields = recordOf(line.campos);
    for (const field of LINE_FIELDS) if (field in fields) Object.assign(reply, { [field]: fields[field] });
  }
  return reply !== undefined;
}
