import { type Answer, attemptAsync } from '../base/answer.ts';

/** Each further question would wait as long in vain. */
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
