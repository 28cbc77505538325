import { showToast } from '../../ui/page/index.ts';
import { session } from './outside.ts';

const NOTHING = 'Nada que deshacer';

/** The key is not for what lies behind the board. Only a field that was emptied may still get its text back. */
export function undoOnBoard(redo: boolean): boolean {
  if (redo) return !document.activeElement?.matches('input, textarea');
  if (!session.kbUndoLast()) showToast(NOTHING);
  return true;
}
