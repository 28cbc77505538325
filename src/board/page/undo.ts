import { showToast } from '../../ui/page/index.ts';
import { session } from './outside.ts';

const NOTHING = 'Nada que deshacer';

/**
 * Takes the last step on the board back. The key never reaches what lies behind the board. Only a field that was
 * emptied may still get its text back.
 */
export function undoOnBoard(redo: boolean): boolean {
  if (redo) return !document.activeElement?.matches('input, textarea');
  if (!session.kbUndoLast()) showToast(NOTHING);
  return true;
}
