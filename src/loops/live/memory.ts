// What a loop keeps on this computer alone, by its id: whoever has a project gets the file of its loops, too.
import { parseJson, recordOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import type { LoopMemory } from '../records.ts';

export interface Memories {
  of(id: string): Readonly<LoopMemory>;
  /**
   * Changes what is given, and removes what is undefined. False when page storage is full: the change then holds until
   * the page ends.
   */
  change(id: string, change: Partial<LoopMemory>): boolean;
}

const keyOf = (id: string) => `loopMemory:${id}`;

export function createMemories(storage: KeyValueStorage): Memories {
  const known = new Map<string, LoopMemory>();

  function of(id: string): LoopMemory {
    const memory = known.get(id) ?? (recordOf(parseJson(readStored(storage, keyOf(id)))) as LoopMemory);
    known.set(id, memory);
    return memory;
  }

  return {
    of,
    change(id, change) {
      const next = JSON.parse(JSON.stringify({ ...of(id), ...change })) as LoopMemory;
      known.set(id, next);
      const isEmpty = Object.keys(next).length === 0;
      return writeStored(storage, keyOf(id), isEmpty ? null : JSON.stringify(next));
    },
  };
}
