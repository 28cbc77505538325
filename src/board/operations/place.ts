/**
 * The first of `count` things in a row whose middle lies beyond the pointer; `count` when none does. `middleOf` answers
 * undefined for one that does not count. It is asked for a few of them only, because each answer is a measurement.
 */
export function placeInRow(count: number, middleOf: (at: number) => number | undefined, pointer: number): number {
  let [from, to, found] = [0, count, count];
  while (from < to) {
    const half = (from + to) >> 1;
    let at = half;
    let middle = middleOf(at);
    while (middle === undefined && ++at < to) middle = middleOf(at);
    if (middle !== undefined && middle <= pointer) {
      from = at + 1;
      continue;
    }
    if (middle !== undefined) found = at;
    to = half;
  }
  return found;
}

const EDGE = 44;
const FASTEST = 18;

/** How many pixels a list scrolls in one frame while the pointer stays near one of its edges: the nearer, the more. */
export function edgePull(pointer: number, from: number, to: number): number {
  const edge = Math.min(EDGE, (to - from) / 4);
  const into = Math.max(from + edge - pointer, pointer - (to - edge));
  if (into <= 0) return 0;
  const speed = Math.ceil((Math.min(into, edge) / edge) * FASTEST);
  return pointer < (from + to) / 2 ? -speed : speed;
}
