// While a CLI is rewritten its files are missing for a moment, so no process of that house may start.
import type { CliHouse, Provider } from '../../accounts/records.ts';

export interface Barrier {
  /** Lets this barrier's waiters go. A barrier that has taken its place stays up. Harmless the second time. */
  release(): void;
}

const HOUSES: CliHouse[] = ['claude', 'codex', 'grok'];

const standing = new Map<CliHouse, Promise<void>>();

/**
 * Each house's barrier, which leaves the map before it completes. After waiting for one, look again: another may
 * have replaced it. Nothing may be awaited between the last look and the start of the child.
 */
export const _barreraCli: ReadonlyMap<Provider, Promise<void>> = standing;

/** Raises a barrier at once, in place of the house's current one, whose waiters go on waiting for that one. */
export function raiseBarrier(house: CliHouse): Barrier {
  let complete: () => void;
  const barrier = new Promise<void>((resolve) => {
    complete = resolve;
  });
  standing.set(house, barrier);
  return {
    release() {
      if (standing.get(house) === barrier) standing.delete(house);
      complete();
    },
  };
}

/** Keeps every house's CLI from starting, until the answered function is called. */
export function holdAllClis(): () => void {
  const barriers = HOUSES.map(raiseBarrier);
  return () => {
    for (const { release } of barriers) release();
  };
}
