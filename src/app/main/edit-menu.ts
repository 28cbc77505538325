/*
 * Keeps the Spanish edit items in one place for the application menu and the context menu, which
 * work through roles instead of click handlers.
 */
import type { ContextMenuRequest, MenuItem } from '../../shell/index.ts';
import { SEPARATOR } from './menu-items.ts';

const CUT: MenuItem = { label: 'Cortar', role: 'cut' };
const COPY: MenuItem = { label: 'Copiar', role: 'copy' };
const PASTE: MenuItem = { label: 'Pegar', role: 'paste' };
const SELECT_ALL: MenuItem = { label: 'Seleccionar todo', role: 'selectAll' };

export const EDIT_MENU: MenuItem[] = [
  { label: 'Deshacer', role: 'undo' },
  { label: 'Rehacer', role: 'redo' },
  SEPARATOR,
  CUT,
  COPY,
  PASTE,
  SELECT_ALL,
];

export function editContextMenu({ canCut, canCopy, canPaste }: ContextMenuRequest): MenuItem[] {
  // The spread copies each item, so `enabled` never reaches the constants that `EDIT_MENU` shares.
  return [
    { ...CUT, enabled: canCut },
    { ...COPY, enabled: canCopy },
    { ...PASTE, enabled: canPaste },
    SEPARATOR,
    SELECT_ALL,
  ];
}
