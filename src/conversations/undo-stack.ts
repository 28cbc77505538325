import { attemptAsync } from '../base/answer.ts';

const MAX_STEPS = 60;

/** What closes and deletes left behind, the newest last. */
export function createUndoStack() {
  const steps: { label: string; undo: () => unknown; number: number }[] = [];
  let pushed = 0;
  return {
    pushUndo(label: string, undo: () => unknown): void {
      steps.push({ label, undo, number: ++pushed });
      if (steps.length > MAX_STEPS) steps.shift();
    },
    /** Grows with every step that is pushed; 0 when there is none. */
    newestUndo: () => steps.at(-1)?.number ?? 0,
    /** False when there was nothing to undo. A step that fails is spent too. */
    runUndo(): boolean {
      const step = steps.pop();
      if (step) void attemptAsync(step.undo);
      return step !== undefined;
    },
  };
}
