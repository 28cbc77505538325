// A card that both sides hold. Its parts are judged apart, so that an agent's answer, a priority set here and a word typed
// elsewhere do not drive each other out.
import { fieldsOf, WRITTEN_FIELDS, WRITTEN_PARTS, type WrittenField, type WrittenPart } from '../../live/written.ts';
import type { KanbanCard } from '../../records.ts';
import { compare, type Judge, type Side, sameJson, sideOf, type Versions } from './judge.ts';
import { keyOf } from './keys.ts';

export interface PlacedCard {
  board: string;
  col: string;
  card: KanbanCard;
}

/** What of a card is judged apart. `work`: how its work stands. */
export type CardPart = WrittenPart | 'work' | 'place';

export const PARTS: readonly CardPart[] = [...WRITTEN_PARTS, 'work', 'place'];

/** Fields that are not compared. They follow from something else, or hold for one page alone. */
const HINTS: readonly (keyof KanbanCard)[] = ['updatedAt', 'column', 'runReqId'];

const NOT_WORK = new Set<string>([...WRITTEN_FIELDS, ...HINTS]);

const writingOf = ({ card }: PlacedCard, part: WrittenPart) =>
  fieldsOf(part).map((field) => [field, card[field]] as const);

/** Whether the field says something. The editor sets every field of a card, also those that it had not. */
const isSet = (value: KanbanCard[WrittenField]) => value !== 'none' && (value?.length ?? 0) > 0;

function partOf(placed: PlacedCard, part: CardPart): object {
  const { board, col, card } = placed;
  if (part === 'place') return { board, col };
  if (part === 'work') return Object.fromEntries(Object.entries(card).filter(([key]) => !NOT_WORK.has(key)));
  return Object.fromEntries(writingOf(placed, part).filter(([, value]) => isSet(value)));
}

const samePart = (part: CardPart) => (one?: PlacedCard, other?: PlacedCard) =>
  one !== undefined && other !== undefined && sameJson(partOf(one, part), partOf(other, part));

export const changedParts = (one: PlacedCard, other: PlacedCard): CardPart[] =>
  sameJson(one, other) ? [] : PARTS.filter((part) => !samePart(part)(one, other));

export const sameCard = (one: PlacedCard, other: PlacedCard): boolean => changedParts(one, other).length === 0;

/** Makes a card of two, each part from one of them. The very card comes back when nothing was written on the other. */
export function joinParts(from: (part: CardPart) => PlacedCard): PlacedCard {
  const { board, col } = from('place');
  const worked = from('work');
  const others = WRITTEN_PARTS.filter((part) => from(part) !== worked);
  if (others.length === 0) return { board, col, card: worked.card };
  const written = Object.fromEntries(others.flatMap((part) => writingOf(from(part), part)));
  const updatedAt = Math.max(...[worked, ...others.map(from)].map(({ card }) => card.updatedAt || 0));
  return { board, col, card: { ...worked.card, ...written, updatedAt } };
}

export function mergeCard(judge: Judge, versions: Versions<PlacedCard>): PlacedCard {
  const [, our, their] = versions;
  if (sameJson(our, their)) return their;
  const verdicts = new Map(
    PARTS.map((part) => [part, compare(judge, keyOf.part(our.card.id, part), versions, samePart(part))]),
  );
  // How the work stands and the column go together.
  if (verdicts.get('work') === 'clash') verdicts.set('place', 'clash');
  const sides = new Map<CardPart, Side>([...verdicts].map(([part, verdict]) => [part, sideOf(judge, verdict)]));
  const { card, ...place } = joinParts((part) => (sides.get(part) === 'ours' ? our : their));

  // The turn that works a card runs in this page, or in none that it knows.
  const runReqId = card.runState === 'running' ? our.card.runReqId : card.runReqId;
  const isOwn = (runReqId ?? null) === (card.runReqId ?? null);
  return { ...place, card: isOwn ? card : { ...card, runReqId } };
}
