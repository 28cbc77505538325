// What follows when the program of a model's house turns out too old for the model.
import { compara } from '../../../accounts/mejor-opus.ts';
import { HOUR } from '../../../base/durations.ts';
import type { EngineUpdateAttempt } from '../../../conversations/live/turn.ts';

/** Two versions of a house's program. Each is empty when it is not known. */
export interface Versions {
  /** The version with which the turn ran. */
  ran: string;
  /** The lowest one that knows the model. */
  needed: string;
}

export const versionsIn = (error: string): Versions => ({
  ran: /Claude Code (\d+\.\d+\.\d+) does not support/i.exec(error)?.[1] ?? '',
  needed: /version (\d+\.\d+\.\d+) or newer is required/i.exec(error)?.[1] ?? '',
});

const numbersOf = (version: string) => version.split('.', 3).map((part) => Number(part) || 0);

/** Whether one version is lower than another. False when either is not known. */
export const isLower = (version: string, than: string): boolean =>
  version !== '' && than !== '' && compara(numbersOf(version), numbersOf(than)) < 0;

/**
 * Whether to update the program. One update serves all failures of an hour, unless they show that it changed nothing.
 */
export function isUpdateDue(
  last: EngineUpdateAttempt | undefined,
  { model, ran, needed }: Versions & { model: string },
  now: number,
): boolean {
  if (!last || last.model !== model || last.enCurso || now - last.at > HOUR) return true;
  const { version = '' } = last;
  return isLower(version, ran) || isLower(ran, needed) || (needed !== '' && version === '');
}

export interface Known extends Versions {
  /** The version that the last update left. */
  installed: string;
  /** The program was updated just now. */
  isUpdated: boolean;
  /** The model has failed with this version before. */
  isTried: boolean;
  mayGoOn: boolean;
  /** Whether the house still offers the model; undefined while it was not asked. */
  isListed?: boolean;
}

export type Step =
  | 'runAgain'
  | 'askHouse'
  | 'tellRetired'
  /** No newer version can be had. */
  | 'tellOutdated'
  /** The turn ran with another program than the one that is kept up to date. */
  | 'tellOtherRan'
  /** All is well, but the chat may not go on by itself. */
  | 'tellReady'
  | 'tellFailing';

export function decide({ ran, needed, installed, isUpdated, isTried, mayGoOn, isListed }: Known): Step {
  if (isListed === false) return 'tellRetired';
  const isWorthATry = !isTried && !isLower(installed, needed);
  // A version that knows the model proves that it exists.
  const isUnproven = isListed === undefined && !needed;
  if (isWorthATry && mayGoOn && (isUpdated || !isUnproven)) return 'runAgain';
  if (isUnproven) return 'askHouse';
  if (isLower(installed, needed)) return 'tellOutdated';
  if (isLower(ran, needed)) return 'tellOtherRan';
  return isWorthATry ? 'tellReady' : 'tellFailing';
}
