// What came of each directive of a reply. A later reply may give one again that has failed, and no other.
import { sha256OfText } from '../../base/sha256.ts';
import { hasFailed, isUnconfirmed } from '../line-text.ts';

/**
 * What each directive has told, by the hash of its identity: with "⚠" why it had no effect, empty for nothing to tell.
 * Without a text, nobody knows whether it had one.
 */
export type Outcomes = Map<string, string | undefined>;

/** A turn whose directives may give account one by one. */
interface Accounted {
  readonly outcomes?: Outcomes;
}

export const notCarriedOut = (name: string) => `⚠ ${name}: this could not be carried out`;

/** Ends what is told of a failure that may have had an effect. */
export const MAY_BE_DONE = 'may be done all the same';

/** Tells of a directive that has ended in a fault of its own. */
export const brokenOff = (name: string) => `⚠ ${name}: this broke off, and ${MAY_BE_DONE}`;

/** Notes what came of the directive of this identity. Nothing told means that nobody knows. */
export function noteOutcome({ outcomes }: Accounted, identity: string, told?: string): void {
  if (!outcomes) return;
  const hash = sha256OfText(identity);
  // A reply may give the same directive twice, and once may have been enough.
  if (outcomes.has(hash) && !hasFailed(outcomes.get(hash) ?? '')) return;
  const isUnknown = told !== undefined && (isUnconfirmed(told) || told.endsWith(MAY_BE_DONE));
  outcomes.set(hash, isUnknown ? undefined : told);
}
