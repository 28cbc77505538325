// The application's menu as a plain list, for a browser that has no menu bar.
import { sha256Hex } from '../../../base/main/hash.ts';
import type { MenuItem } from '../../../shell/index.ts';
import type { MenuEntry } from '../../records.ts';

/** Items that belong to whoever runs the server. */
const NOT_FROM_AFAR = /Cambiar carpeta|Salir de|Actualiza/i;

interface OfferedItem extends MenuEntry {
  /** True for an item that makes a download from afar, whatever it does on a desktop. */
  isExport: boolean;
  click(): void;
}

export function offeredItems(items: readonly MenuItem[], above: readonly string[] = []): OfferedItem[] {
  return items.flatMap(({ label, role, enabled, submenu, click }) => {
    const path = label ? [...above, label] : above;
    if (submenu) return offeredItems(submenu, path);
    if (!label || role || enabled === false || !click || NOT_FROM_AFAR.test(label)) return [];
    const id = sha256Hex(path.join('/')).slice(0, 24);
    return { id, label: path.join(' › '), isExport: /export/i.test(label), click };
  });
}
