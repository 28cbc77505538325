// The board that results when its set-aside copies are taken back, by content and never by generation alone.
import { systemClock } from '../base/clock.ts';
import { docIdOf, docsDistintos } from '../base/identity.ts';
import { isPurged, isTombstoned, purgedIds } from './document.ts';
import { kbNormalize } from './live/normalize.ts';
import {
  type BaseIds,
  cardKey,
  conRegistros,
  conRegistrosDescendiente,
  conRegistrosVivos,
  difiere,
  firstOfEachId,
  fusionaTarjetas,
  plantillasNuevas,
  registrosNuevos,
  tablerosNuevos,
  tarjetasUnicas,
  type UniqueCard,
  withBoards,
  withTemplates,
} from './merge.ts';
import type { StoredBoardDocument } from './records.ts';
import { photoOfLoss } from './session/undo/gave-way.ts';
import { lapidasVencidas } from './trash.ts';
import { isAmong, sinTarjetas } from './without-cards.ts';

type Document = StoredBoardDocument;

interface SetAside<T> {
  gen: number;
  value: T;
}

export interface Recovery<T> {
  live: {
    gen: number;
    value: T | null;
    /** The generation at which its own file says that a copy was set aside. */
    apartada?: number;
  };
  /** Highest generation first; never empty. */
  copies: SetAside<T>[];
  /** The live generation and ids at the time when a copy was set aside. */
  base: { gen: number; ids: BaseIds };
}

const valuesOf = (copies: SetAside<Document>[]) => copies.map(({ value }) => value);

/**
 * Tells which cards the copies know to be deleted. A tombstone of an older copy says nothing against a newer one, where
 * the card may have been restored.
 */
function deletedInCopies({ copies }: Recovery<Document>, gen: number): (id: string) => boolean {
  return (id) => copies.some((copy) => isPurged(copy.value, id) || (copy.gen >= gen && isTombstoned(copy.value, id)));
}

function returningCards(recovery: Recovery<Document>, from: SetAside<Document>[], into: Document): UniqueCard[] {
  const base = new Set(recovery.base.ids);
  return firstOfEachId(
    from.flatMap(({ gen, value }) => {
      const isDeleted = deletedInCopies(recovery, gen);
      return tarjetasUnicas(value, into).filter(({ id }) => !isDeleted(id) && !base.has(cardKey(id)));
    }),
  );
}

/** Adds the cards, then whatever else only the copies hold. `document` itself when there is nothing. */
function enrich(recovery: Recovery<Document>, document: Document, cards: UniqueCard[], from: Document[]): Document {
  const { ids } = recovery.base;
  let merged = cards.length > 0 ? fusionaTarjetas(document, cards) : document;
  merged = withBoards(merged, tablerosNuevos(merged, from, ids));
  return withTemplates(merged, plantillasNuevas(merged, from, ids));
}

function unite(recovery: Recovery<Document>, live: Document): Document {
  const copies = valuesOf(recovery.copies);
  const merged = enrich(recovery, live, returningCards(recovery, recovery.copies, live), copies);
  return conRegistros(merged, registrosNuevos(live, copies));
}

function adopt(recovery: Recovery<Document>, best: SetAside<Document>, start: Document): Document {
  const docId = docIdOf(recovery.live.value);
  const others = recovery.copies.filter((copy) => copy !== best);
  const cards = returningCards(recovery, others, start);
  const cleared = sinTarjetas(docId ? { ...start, docId } : start, deletedInCopies(recovery, best.gen));
  const merged = enrich(recovery, cleared, cards, valuesOf(others));
  return conRegistros(merged, registrosNuevos(merged, valuesOf(recovery.copies)));
}

/** Whether the copy went ahead, and the store has written nothing since it was set aside. */
function leads({ live, base }: Recovery<Document>, best: SetAside<Document>): boolean {
  return best.gen > live.gen && live.gen === base.gen && !docsDistintos(live.value, best.value);
}

/** The board to publish; undefined when the copies add nothing to the live one. */
export function recoverBoard(recovery: Recovery<Document>): Document | undefined {
  const { live, copies, base } = recovery;
  const best = copies.find(({ value }) => value.boards.length > 0);
  const current = live.value ?? { boards: [] };
  if (best && !live.value) return adopt(recovery, best, best.value);
  if (best && leads(recovery, best)) {
    return adopt(recovery, best, conRegistrosDescendiente(current, best.value, live.apartada === undefined));
  }
  if (best && current.boards.length === 0)
    return adopt(recovery, best, conRegistrosVivos(current, best.value, base.ids));
  const merged = unite(recovery, current);
  return merged === current ? undefined : merged;
}

/**
 * The undo photo that a copy needs before it is removed: none unless it holds another version of something live. It
 * never carries a card whose trash has expired, which would be recoverable for two more days.
 */
export function boardPhoto(copy: Document, { live, copies }: Recovery<Document>, now: number): string | undefined {
  if (!live.value || !difiere(copy, live.value)) return undefined;
  const expired = [live.value, ...valuesOf(copies)].flatMap((one) => [...purgedIds(one), ...lapidasVencidas(one, now)]);
  const normal = (document: Document) => kbNormalize(structuredClone(document), { ...systemClock, now: () => now });
  return photoOfLoss(normal(live.value), normal(sinTarjetas(copy, isAmong(new Set(expired))))) ?? undefined;
}
