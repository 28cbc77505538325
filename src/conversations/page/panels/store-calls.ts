// What this page tells the store. Whatever the store says meanwhile may lack it.

const underWay = new Set<Promise<unknown>>();
let sent = 0;

export function onItsWay<T>(saving: Promise<T>): Promise<T> {
  sent++;
  underWay.add(saving);
  const arrived = () => underWay.delete(saving);
  saving.then(arrived, arrived);
  return saving;
}

export const isStoreUpToDate = () => underWay.size === 0;

/** Reads again until no save of this page has crossed the reading. */
export async function readUpToDate<T>(read: () => Promise<T>): Promise<T> {
  for (;;) {
    while (!isStoreUpToDate()) await Promise.allSettled(underWay);
    const before = sent;
    const answer = await read();
    if (sent === before) return answer;
  }
}
