import type { SessionCore } from '../ports.ts';

/** Adds an undo step for a change whose save still waits, before the board changes from elsewhere. */
export function keepPendingStep({ live, parts, state }: SessionCore): void {
  const { _kbLastSaved: written } = state;
  const isWaiting = state._kbWriteT !== null || state._kbDiskT !== null;
  if (isWaiting && written !== null && written !== JSON.stringify(live.KB)) parts.pushUndo(written);
}
