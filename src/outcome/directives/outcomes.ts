// What came of each directive of a reply. A later reply may give one again that has failed, and no other.
import { sha256OfText } from '../../base/sha256.ts';
import { hasFailed, isUnconfirmed, toldAs } from '../line-text.ts';
import { actOf } from './refusals.ts';

/**
 * What each directive has told, by the hash of its identity: with "⚠" why it had no effect, empty for nothing to tell.
 * Without a text, nobody knows whether it had one.
 */
export type Outcomes = Map<string, string | undefined>;

/** A turn whose directives may give account one by one. */
interface Accounted {
  readonly outcomes?: Outcomes;
}

/** Tells of a directive that nobody has taken. Nothing here starts a card but its user. */
export const notCarriedOut = (name: string) =>
  toldAs(
    `⚠ ${name}: this could not be carried out`,
    `No he podido ${actOf(name)}. ${name === 'kanban_play' ? 'Pulsa ▶ en ella.' : 'Pídemelo de otra manera, o en otro chat.'}`,
  );

/** Stands in what is told of a failure that may have had an effect. */
const MAY_BE_DONE = 'may be done all the same';

/** Tells of a failure that may have had an effect. `what`: what has failed, for the agent. */
export const doneInDoubt = (name: string, what: string) =>
  toldAs(
    `⚠ ${what}, and ${MAY_BE_DONE}`,
    `Algo falló al ${actOf(name)}, y puede que esté hecho. Míralo antes de pedirlo otra vez.`,
  );

export const mayBeDone = (told: string) => told.includes(MAY_BE_DONE);

/** Tells of a directive that has ended in a fault of its own. */
export const brokenOff = (name: string) => doneInDoubt(name, `${name}: this broke off`);

/** Notes what came of the directive of this identity. Nothing told means that nobody knows. */
export function noteOutcome({ outcomes }: Accounted, identity: string, told?: string): void {
  if (!outcomes) return;
  const hash = sha256OfText(identity);
  // A reply may give the same directive twice, and once may have been enough.
  if (outcomes.has(hash) && !hasFailed(outcomes.get(hash) ?? '')) return;
  const isUnknown = told !== undefined && (isUnconfirmed(told) || mayBeDone(told));
  outcomes.set(hash, isUnknown ? undefined : told);
}
