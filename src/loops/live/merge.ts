// The list and its files. Files tell of loops at any time: when a workspace joins, or when another writer changed one.
import type { Clock } from '../../base/clock.ts';
import { timedId } from '../../base/ids.ts';
import { withoutTrailingSlashes } from '../../base/paths.ts';
import type { Loop, StoredLoop } from '../records.ts';
import type { Move, Moves } from './moves.ts';
import { soundLoop, storedOf } from './sound.ts';

export const newLoopId = (clock: Clock): string => timedId(clock, 'lp', 4);

const inScope = (scope: string | null) => `${withoutTrailingSlashes(scope ?? '')}\n`;

const keyOf = ({ folder, id }: Pick<StoredLoop, 'folder' | 'id'>) => inScope(folder) + id;

const textOf = (loop: Loop) => JSON.stringify(storedOf(loop));

export function createMerge(LOOPS: Loop[], clock: Clock, { isHome }: Moves) {
  /**
   * By scope and id, what its file holds; an empty text while that is not sure. A loop that is here and no longer in the
   * list was deleted.
   */
  const onDisk = new Map<string, string>();

  /** True when its file does not hold it as the list does now. */
  function take(told: StoredLoop, at: number): boolean {
    const text = JSON.stringify(told);
    const loop: Loop = soundLoop(told);
    const key = loop.id ? keyOf(loop) : inScope(loop.folder) + text;
    const before = onDisk.get(key);
    onDisk.set(key, text);

    const own = LOOPS.find((one) => keyOf(one) === key);
    if (own) {
      const isNewer = before !== text && before === textOf(own) && !own._running;
      if (isNewer) Object.assign(own, loop);
      return !isNewer && text !== textOf(own);
    }
    if (before !== undefined) return true;

    const twin = LOOPS.find(({ id }) => id === loop.id);
    if (twin?.folder && !isHome(twin.folder)) {
      // Its folder was moved by hand, and came back as another workspace.
      twin.folder = loop.folder;
      return true;
    }
    // A twin in a scope that is still there: someone copied the folder.
    const needsId = !loop.id || twin !== undefined;
    if (needsId) loop.id = newLoopId(clock);
    LOOPS.splice(at, 0, loop);
    return needsId;
  }

  return {
    /** The folders whose files have held loops. */
    scopes: (): string[] => [...onDisk.keys()].map((key) => key.slice(0, key.lastIndexOf('\n'))),
    /** The first ones go in front of what was made before they came. True when the files need a save. */
    takeIn(told: readonly StoredLoop[], areFirst: boolean): boolean {
      const made = areFirst ? LOOPS.length : 0;
      return told.map((loop) => take(loop, LOOPS.length - made)).includes(true);
    },
    /** Before they are sent: a save that fails may still have written them. Answers what to call once they are saved. */
    send(loops: readonly StoredLoop[]): () => void {
      const sent = loops.map((loop) => [keyOf(loop), JSON.stringify(loop)] as const);
      for (const [key] of sent) if (!onDisk.has(key)) onDisk.set(key, '');
      return () => {
        for (const [key, text] of sent) onDisk.set(key, text);
      };
    },
    /** The file goes with its folder. */
    carry({ from, to }: Move): void {
      for (const [key, text] of [...onDisk]) {
        if (!key.startsWith(inScope(from))) continue;
        onDisk.delete(key);
        onDisk.set(inScope(to) + key.slice(inScope(from).length), text);
      }
      for (const loop of LOOPS) if (loop.folder && inScope(loop.folder) === inScope(from)) loop.folder = to;
    },
  };
}
