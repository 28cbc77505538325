// Which of two versions stays, by the one on which both writers last agreed.
import { type Fields, isRecord } from '../../../base/json.ts';

export type Side = 'ours' | 'theirs';

export type Versions<T> = readonly [was: T | undefined, our: T, their: T];

export interface Judge {
  /** Decides where both sides made a change. */
  rules: Side;
  /** Whether there was such a place. */
  clashed: boolean;
  /** What is known already, by key. The version on which both last agreed is not asked there. */
  known?: ReadonlyMap<string, Verdict>;
}

export type Verdict = Side | 'clash';

type Compare<T> = (one: T | undefined, other: T | undefined) => boolean;

const fieldOf = (record: Fields, key: string) => (Object.hasOwn(record, key) ? record[key] : undefined);

/** Equal as JSON, whatever the order of the fields. */
export function sameJson(one: unknown, other: unknown): boolean {
  if (one === other) return true;
  if (Array.isArray(one) && Array.isArray(other)) {
    return one.length === other.length && one.every((entry, at) => sameJson(entry, other[at]));
  }
  if (!isRecord(one) || !isRecord(other)) return false;
  return (
    Object.keys(one).every((key) => sameJson(one[key], fieldOf(other, key))) &&
    Object.keys(other).every((key) => other[key] === undefined || fieldOf(one, key) !== undefined)
  );
}

export function compare<T>(
  judge: Judge,
  key: string,
  [was, our, their]: Versions<T>,
  isSame: Compare<T> = sameJson,
): Verdict {
  if (isSame(our, their)) return 'theirs';
  const known = judge.known?.get(key);
  if (known) return known;
  if (isSame(our, was)) return 'theirs';
  return isSame(their, was) ? 'ours' : 'clash';
}

export function sideOf(judge: Judge, verdict: Verdict): Side {
  if (verdict !== 'clash') return verdict;
  judge.clashed = true;
  return judge.rules;
}

export function choose<T>(judge: Judge, key: string, versions: Versions<T>, isSame?: Compare<T>): T {
  return versions[sideOf(judge, compare(judge, key, versions, isSame)) === 'ours' ? 1 : 2];
}
