import { attemptAsync } from '../base/answer.ts';

const MAX_STEPS = 60;

/** What closes and deletes left behind, the newest last. */
export function createUndoStack() {
  const steps: { label: string; undo: () => unknown }[] = [];
  return {
    pushUndo(label: string, undo: () => unknown): void {
      steps.push({ label, undo });
      if (steps.length > MAX_STEPS) steps.shift();
    },
    /** False when there was nothing to undo. A step that fails is spent too. */
    runUndo(): boolean {
      const step = steps.pop();
      if (step) void attemptAsync(step.undo);
      return step !== undefined;
    },
  };
}
