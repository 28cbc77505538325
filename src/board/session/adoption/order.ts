// Lists of ids that two writers have changed.
import { compare, type Judge, sideOf, type Versions } from './judge.ts';

/** Whether the ids that both lists hold stand in the same order. */
export function sameOrder(one: readonly string[], other: readonly string[]): boolean {
  const [inOne, inOther] = [new Set(one), new Set(other)];
  const shared = other.filter((id) => inOne.has(id));
  return one.filter((id) => inOther.has(id)).every((id, at) => id === shared[at]);
}

const sameLists = (one: readonly string[] = [], other: readonly string[] = []) => sameOrder(one, other);

/** The members in the order of one side. What only the other lists goes behind the member that it stands behind there. */
export function mergeOrder(
  judge: Judge,
  key: string,
  versions: Versions<readonly string[]>,
  isMember: (id: string) => boolean,
): string[] {
  const [, our, their] = versions;
  const [lead, other] =
    sideOf(judge, compare(judge, key, versions, sameLists)) === 'ours' ? [our, their] : [their, our];
  const order = lead.filter(isMember);
  const placed = new Set(order);
  const first: string[] = [];
  const behind = new Map<string, string[]>();
  let followers = first;
  for (const id of other) {
    if (placed.has(id)) {
      followers = behind.get(id) ?? [];
      behind.set(id, followers);
    } else if (isMember(id)) followers.push(id);
  }
  return [...first, ...order.flatMap((id) => [id, ...(behind.get(id) ?? [])])];
}
