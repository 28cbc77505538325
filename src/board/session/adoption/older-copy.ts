import { conRegistros, firstOfEachId, fusionaTarjetas, registrosNuevos, tarjetasUnicas } from '../../merge.ts';
import type { BoardDocument, StoredBoardDocument } from '../../records.ts';

/** The live board with the cards and deletions that only the copy knows; null when it has no such card. */
export function withCardsOf(
  older: BoardDocument,
  board: BoardDocument,
  purged: { has(id: string): boolean },
): BoardDocument | null {
  const [copy, live] = [older, board] as unknown as [StoredBoardDocument, StoredBoardDocument];
  const cards = firstOfEachId(tarjetasUnicas(copy, live).filter(({ id }) => !purged.has(id)));
  if (cards.length === 0) return null;
  const united = conRegistros(fusionaTarjetas(live, cards), registrosNuevos(live, [copy]));
  return united as unknown as BoardDocument;
}
