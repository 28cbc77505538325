import { type Answer, attemptAsync } from '../base/answer.ts';

/** The service does not answer. Each further question would wait as long in vain. */
class SilentService extends Error {}

/** Rejects when the service gave no answer, which ends a whole pass. */
export async function heard<A extends Answer>(answering: Promise<A>): Promise<A> {
  const answer = await answering;
  if (!answer.ok && answer.error === 'http_0') throw new SilentService();
  return answer;
}

/** A pass that is called while it is under way does nothing. What it could not do is left to the next one. */
export function oneAtATime(pass: () => Promise<void>): () => Promise<void> {
  let isUnderWay = false;
  return async () => {
    if (isUnderWay) return;
    isUnderWay = true;
    await attemptAsync(pass);
    isUnderWay = false;
  };
}

/**
 * Makes the loop over the shares of a pass, one after another. What somebody has made too long to be read is as good as
 * unanswered, so the share that ended a pass comes last in the next one.
 */
export function createRounds(): <Item>(
  items: Item[],
  shareIdOf: (item: Item) => string,
  step: (item: Item) => Promise<void>,
) => Promise<void> {
  const unheard = new Set<string>();
  return async function eachInTurn(items, shareIdOf, step) {
    const longestAgoFirst = [...unheard];
    const placeOf = (item: (typeof items)[number]) => longestAgoFirst.indexOf(shareIdOf(item));
    for (const item of items.toSorted((one, other) => placeOf(one) - placeOf(other))) {
      const shareId = shareIdOf(item);
      unheard.delete(shareId);
      unheard.add(shareId);
      await step(item);
      unheard.delete(shareId);
    }
  };
}
