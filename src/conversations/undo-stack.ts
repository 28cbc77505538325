import { attemptAsync } from '../base/answer.ts';

const MAX_STEPS = 60;

/** The steps that can be undone, of closes and deletes, the newest last. */
export function createUndoStack() {
  const steps: { label: string; undo: () => unknown; number: number }[] = [];
  let pushed = 0;
  return {
    pushUndo(label: string, undo: () => unknown): void {
      steps.push({ label, undo, number: ++pushed });
      if (steps.length > MAX_STEPS) steps.shift();
    },
    /** The number of the newest step, which grows with each; 0 when there is none. */
    newestUndo: () => steps.at(-1)?.number ?? 0,
    /** Undoes the newest step. False when there was none. A step that fails is spent too. */
    runUndo(): boolean {
      const step = steps.pop();
      if (step) void attemptAsync(step.undo);
      return step !== undefined;
    },
  };
}
