// Settings change between two passes, so that none mixes two tasks.
import type { Loop, LoopSettings } from '../records.ts';

export function applyPendingLoopEdit(loop: Loop): void {
  if (!loop._pendingEdit || loop._running) return;
  const { _prevType, ...edit } = loop._pendingEdit;
  loop._pendingEdit = null;
  Object.assign(loop, edit);
  if (edit.type && edit.type !== _prevType) loop.agentPlan = null;
}

/** Changes settings at once, or when the pass that is running has ended. */
export function changeSettings(loop: Loop, edit: Partial<LoopSettings>): void {
  loop._pendingEdit = { ...loop._pendingEdit, ...edit, _prevType: loop.type };
  applyPendingLoopEdit(loop);
}
