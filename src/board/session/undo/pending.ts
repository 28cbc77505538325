import type { SessionCore } from '../ports.ts';

/**
 * Adds an undo step for a change whose save still waits, before the board changes from elsewhere. `now` is the board
 * with that change alone.
 */
export function keepPendingStep({ live, parts, state }: SessionCore, now?: string): void {
  const { _kbLastSaved: written } = state;
  const isWaiting = state._kbWriteT !== null || state._kbDiskT !== null;
  if (isWaiting && written !== null && written !== (now ?? JSON.stringify(live.KB))) parts.pushUndo(written);
}
