const KEPT = 100;

/** Adds to a list that tests read, and forgets the oldest. */
export function remember<T>(history: T[], entry: T): void {
  if (history.push(entry) > KEPT) history.shift();
}
