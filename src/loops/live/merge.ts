// The list and its files. Files tell of loops at any time: when a workspace joins, or when another writer changed one.
import type { Clock } from '../../base/clock.ts';
import { timedId } from '../../base/ids.ts';
import { type Fields, parseJson, recordOf } from '../../base/json.ts';
import { withoutTrailingSlashes } from '../../base/paths.ts';
import type { LoopParts } from '../parts.ts';
import type { Loop, StoredLoop } from '../records.ts';
import { changeSettings } from './edits.ts';
import type { Move, Moves } from './moves.ts';
import { isSetting, soundLoop, storedOf } from './sound.ts';

export const newLoopId = (clock: Clock): string => timedId(clock, 'lp', 4);

const inScope = (scope: string | null) => `${withoutTrailingSlashes(scope ?? '')}\n`;

export const keyOf = ({ folder, id }: Pick<StoredLoop, 'folder' | 'id'>) => inScope(folder) + id;

/** The folder in such a key. Empty for the data root. */
export const folderOf = (key: string) => key.slice(0, key.lastIndexOf('\n'));

/** The same key when the loop lies elsewhere. */
export const keyAfter = ({ from, to }: Move, key: string) =>
  key.startsWith(inScope(from)) ? inScope(to) + key.slice(inScope(from).length) : key;

const textOf = (value: unknown) => JSON.stringify(value ?? null);

/** The fields that have changed. The whole text would not tell: its order may differ between two applications. */
const changesOf = (loop: StoredLoop, since: object): [field: string, value: unknown][] =>
  Object.entries(loop).filter(([field, value]) => textOf(value) !== textOf((since as Fields)[field]));

/** The loop with the edit that waits for the end of a pass: one may wait on either computer. */
export function wantedOf({ _pendingEdit, ...loop }: StoredLoop): StoredLoop {
  const { _prevType, ...edit } = _pendingEdit ?? {};
  return { ...loop, ...edit };
}

/** Takes the id from a loop that has another one's: whoever copies a loop inside its file copies its id too. */
function withOwnIds(told: readonly StoredLoop[]): StoredLoop[] {
  const taken = new Set<string>();
  return told.map((loop) => {
    const key = keyOf(loop);
    if (taken.has(key)) return { ...loop, id: '' };
    taken.add(key);
    return loop;
  });
}

export function createMerge(LOOPS: Loop[], clock: Clock, { isHome }: Moves, parts: LoopParts) {
  /**
   * What the file of each loop holds, by scope and id, or what was first sent there while that is not sure. A loop that
   * is here and no longer in the list was deleted.
   */
  const onDisk = new Map<string, { text: string }>();

  /**
   * Takes over the fields that only they have changed since `before`: an edit there and a pass here concern the same
   * loop.
   */
  function takeOver(own: Loop, theirs: StoredLoop, before: string): void {
    const base = wantedOf(soundLoop(recordOf(parseJson(before))));
    const ours = new Map(changesOf(wantedOf(storedOf(own)), base));
    const news = changesOf(wantedOf(theirs), base).filter(([field]) => !ours.has(field));
    const lastRunAt = Math.max(own.lastRunAt, theirs.lastRunAt);
    const settings = news.filter(([field]) => isSetting(field));
    Object.assign(own, Object.fromEntries(news.filter(([field]) => !isSetting(field))));
    // Whoever ran it last: taken back, the next pass would begin too soon.
    own.lastRunAt = lastRunAt;
    if (settings.length > 0) changeSettings(own, Object.fromEntries(settings));
    if (!own.enabled) parts.passes.abortLoopReqs(own);
  }

  /** Takes in a loop as its file tells it. True when the file does not hold it as the list does now. */
  function take(told: StoredLoop, at: number, inFiles: ReadonlySet<string>): boolean {
    const text = JSON.stringify(told);
    const loop: Loop = soundLoop(told);
    const key = loop.id ? keyOf(loop) : inScope(loop.folder) + text;
    const before = onDisk.get(key)?.text;
    onDisk.set(key, { text });

    const own = LOOPS.find((one) => keyOf(one) === key);
    if (own) {
      if (before && before !== text) takeOver(own, loop, before);
      return changesOf(storedOf(own), told).length > 0;
    }
    if (before !== undefined) return true;

    const twin = LOOPS.find(({ id }) => id === loop.id);
    if (twin?.folder && !isHome(twin.folder) && !inFiles.has(keyOf(twin))) {
      // Its folder was moved by hand, and came back as another workspace. A file found there later is not its own.
      onDisk.delete(keyOf(twin));
      twin.folder = loop.folder;
      return true;
    }
    // A twin whose folder is still there: someone copied it.
    const needsId = !loop.id || twin !== undefined;
    if (needsId) loop.id = newLoopId(clock);
    LOOPS.splice(at, 0, loop);
    return needsId;
  }

  return {
    /** The folders whose files have held loops. */
    scopes: (): string[] => [...onDisk.keys()].map(folderOf),
    /**
     * Takes in what the files tell. The first loops go in front of what was made before they came. True when the files
     * need a save.
     */
    takeIn(told: readonly StoredLoop[], areFirst: boolean): boolean {
      const made = areFirst ? LOOPS.length : 0;
      const inFiles = new Set(told.map(keyOf));
      return withOwnIds(told)
        .map((loop) => take(loop, LOOPS.length - made, inFiles))
        .includes(true);
    },
    /**
     * Notes what is about to be sent: a save that fails may still have written it. Answers what to call once it is
     * saved.
     */
    send(loops: readonly StoredLoop[]): (away?: readonly string[]) => void {
      const sent = loops.map((loop) => {
        const [key, text] = [keyOf(loop), JSON.stringify(loop)];
        const held = onDisk.get(key) ?? { text };
        onDisk.set(key, held);
        return { key, text, held };
      });
      return (away = []) => {
        const missed = away.map(inScope);
        // Not by its key: the folder may have been renamed since.
        for (const { key, text, held } of sent) if (!missed.some((scope) => key.startsWith(scope))) held.text = text;
      };
    },
    /** Follows a folder that has moved, and its file with it. */
    carry(move: Move): void {
      const { from, to } = move;
      for (const [key, held] of [...onDisk]) {
        const moved = keyAfter(move, key);
        if (moved === key) continue;
        onDisk.delete(key);
        onDisk.set(moved, held);
      }
      for (const loop of LOOPS) if (loop.folder && inScope(loop.folder) === inScope(from)) loop.folder = to;
    },
  };
}
