// After the data root moved, the board and the layout still hold absolute paths under the old one.
import { attempt } from '../../../base/answer.ts';
import { textEntries } from '../../../base/json.ts';
import type { Rebase } from '../../../base/rebase.ts';
import type { LayoutDocument } from '../../../workspaces/records.ts';
import type { StoredBoardDocument } from '../../records.ts';
import { type Kept, write } from './kept.ts';

export function rebasedBoard(board: StoredBoardDocument, rebase: Rebase): StoredBoardDocument {
  const text = JSON.stringify(board);
  const rebased = rebase(text);
  return rebased === text ? board : JSON.parse(rebased);
}

/**
 * The layout with its new paths, key by key: each holds a JSON text of its own, whose paths the whole document would
 * escape twice.
 */
export function rebasedLayout(layout: LayoutDocument, rebase: Rebase): LayoutDocument {
  const changed = textEntries(layout.keys).flatMap(([key, text]) => {
    const rebased = rebase(text);
    return rebased === text ? [] : [[key, rebased]];
  });
  return changed.length === 0 ? layout : { ...layout, keys: { ...layout.keys, ...Object.fromEntries(changed) } };
}

/**
 * Changes the stored document. It loads first, so that copies that disagree are set aside and not written over. False
 * when it must be tried again.
 */
export function rewrite<T>(kept: Kept<T>, load: () => { ok: boolean }, change: (value: T) => T): boolean {
  const done = attempt(() => {
    const stored = load().ok ? kept.cargado : undefined;
    if (!stored?.value) return stored !== undefined;
    const value = change(stored.value);
    if (value === stored.value) return true;
    const written = write(kept, stored, { gen: stored.gen + 1, value, sinTope: true });
    return written.ok && !written.partial;
  });
  kept.cargado = undefined;
  return done === true;
}
