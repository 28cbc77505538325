// A pending line key becomes a confirmed one in its very place, so that no save takes it for an edit.
import type { CardAnswer } from '../records.ts';

const PENDING = '"rkPend":';
const TEXT = /"(?:[^"\\]|\\.)*"/y;

export function confirmedAnswer(answer: CardAnswer): CardAnswer {
  const fields = Object.entries(answer).map(([name, value]) => [name === 'rkPend' ? 'rk' : name, value]);
  return Object.fromEntries(fields);
}

/**
 * Confirms keys in the JSON text of a board. That may be of many megabytes, and a regular expression takes ten times as
 * long for it.
 */
export function confirmedText(board: string, keys: ReadonlySet<string>): string {
  return board.replaceAll(PENDING, (pending, at: number) => {
    TEXT.lastIndex = at + pending.length;
    const [key] = TEXT.exec(board) ?? [];
    return key && keys.has(JSON.parse(key)) ? '"rk":' : pending;
  });
}
