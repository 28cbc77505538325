import type { SessionCore, Undo } from '../ports.ts';

export function createUndo({ state }: SessionCore): Undo {
  return {
    kbUndoLast: () => false,
    pushUndo: (photo) => void state.kbUndo.push(photo),
    kbPodaUndo() {},
    kbRecuerdo: (photo) => photo,
    kbGuardaRecuerdo: () => false,
    kbRecuerdoDelArranque: () => false,
  };
}
