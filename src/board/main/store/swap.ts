// The parts of the compare-and-swap that a save of the board and a save of the layout share.
import { CHANGED_MEANWHILE } from '../../../base/main/two-copy.ts';
import { isGeneration } from '../../../base/main/two-copy-envelope.ts';
import type { Conflict, SaveBase, WriteFailed, Written } from '../../../workspaces/stored.ts';
import { type Kept, type Stored, write } from './kept.ts';

/** A watermark this far above the folder is a damaged number. */
const ABSURD_LEAD = 1_000_000;
const TRIES = 3;

export function conflict<T>({ gen, value, hash }: Stored<T>): Conflict<T> {
  return { ok: false, conflict: true, gen, value, hash };
}

export function foreign<T>(stored: Stored<T>): Conflict<T> {
  return { ...conflict(stored), externo: true };
}

/**
 * Whether the save was built before the disk took a merge or a document from outside. That document may be older than
 * what it replaced, and a save built on it must get through however high the generations once were.
 */
export function missedForeignWrite<T>({ fusionGen }: Kept<T>, stored: Stored<T>, { baseGen }: SaveBase): boolean {
  if (fusionGen === undefined || !isGeneration(baseGen) || stored.value === null) return false;
  return baseGen < Math.min(fusionGen, stored.gen) || baseGen > stored.gen;
}

/** Whether the stored bytes are those of `hash`, or what a repair made of them. */
export function holdsBytes<T>({ hashIgual }: Kept<T>, stored: Stored<T>, hash: string): boolean {
  return (
    stored.hash === hash || (hashIgual?.gen === stored.gen && hashIgual.de === hash && hashIgual.a === stored.hash)
  );
}

/** Whether the page built on the stored generation, but on other bytes. */
export function hasOtherBytes<T>(kept: Kept<T>, stored: Stored<T>, { baseGen, baseHash }: SaveBase): boolean {
  return (
    typeof baseHash === 'string' && baseHash !== '' && baseGen === stored.gen && !holdsBytes(kept, stored, baseHash)
  );
}

export function accept<T>(
  kept: Kept<T>,
  stored: Stored<T>,
  value: T & { docId: string },
  { minGen, ...options }: { minGen?: number; sinTope?: boolean; linaje?: unknown },
): Written | WriteFailed {
  const floor = isGeneration(minGen) && minGen < stored.gen + ABSURD_LEAD ? minGen : 0;
  const written = write(kept, stored, { gen: Math.max(stored.gen, floor) + 1, value, ...options });
  if (!written.ok) return written;
  kept.fusionGen = undefined;
  const { bytes: _bytes, huella: _huella, ...answer } = written;
  return { ...answer, docId: value.docId };
}

/** Repeats a save during which another program wrote. It is judged again against what is there now. */
export function untilUndisturbed<A extends { ok: boolean; error?: string }>(save: () => A): A {
  for (let tried = 1; ; tried++) {
    const answer = save();
    if (answer.error !== CHANGED_MEANWHILE || tried === TRIES) return answer;
  }
}
