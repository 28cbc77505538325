// A card that both sides hold. What the user wrote on it and how its work stands are judged apart, so that an agent's
// answer and a word typed elsewhere do not drive each other out.
import type { CardFields, KanbanCard } from '../../records.ts';
import { compare, type Judge, sameJson, sideOf, type Versions } from './judge.ts';

interface Place {
  board: string;
  col: string;
}

export interface PlacedCard extends Place {
  card: KanbanCard;
}

const WRITTEN: readonly (keyof CardFields)[] = [
  'title',
  'content',
  'images',
  'priority',
  'model',
  'agentConvId',
  'agentTitle',
  'workspaceId',
  'workspaceName',
];

/** They follow from something else, or hold for one page alone. */
const HINTS: readonly (keyof KanbanCard)[] = ['updatedAt', 'column', 'runReqId'];

const NOT_WORK = new Set<string>([...WRITTEN, ...HINTS]);

const writingOf = ({ card }: PlacedCard) => Object.fromEntries(WRITTEN.map((field) => [field, card[field]]));
const workOf = ({ card }: PlacedCard) => Object.fromEntries(Object.entries(card).filter(([key]) => !NOT_WORK.has(key)));
const placeOf = ({ board, col }: PlacedCard): Place => ({ board, col });

const by =
  (part: (card: PlacedCard) => unknown) =>
  (one?: PlacedCard, other?: PlacedCard): boolean =>
    one !== undefined && other !== undefined && sameJson(part(one), part(other));

const sameWriting = by(writingOf);
const sameWork = by(workOf);
const samePlace = by(placeOf);

export const sameCard = (one: PlacedCard, other: PlacedCard): boolean =>
  sameJson(one, other) || (sameWriting(one, other) && sameWork(one, other) && samePlace(one, other));

export function mergeCard(judge: Judge, versions: Versions<PlacedCard>): PlacedCard {
  const [, our, their] = versions;
  if (sameJson(our, their)) return their;
  const sides = { ours: our, theirs: their };
  const work = compare(versions, sameWork);
  const worked = sides[sideOf(judge, work)];
  const written = sides[sideOf(judge, compare(versions, sameWriting))];
  // How the work stands and the column go together.
  const placed = work === 'clash' ? worked : sides[sideOf(judge, compare(versions, samePlace))];

  let { card } = worked;
  if (written !== worked) card = { ...card, ...writingOf(written), updatedAt: written.card.updatedAt };
  // The turn that works a card runs in this page, or in none that it knows.
  const runReqId = card.runState === 'running' ? our.card.runReqId : card.runReqId;
  if ((runReqId ?? null) !== (card.runReqId ?? null)) card = { ...card, runReqId };
  return { ...placeOf(placed), card };
}
