import { parseJson, recordsOf } from '../../base/json.ts';
import { type KeyValueStorage, readStored, writeStored } from '../../base/storage.ts';
import { type Appearance, appearanceOf } from './values.ts';

const DEPTH = 40;

/** Each stack's name is also its key in the page's storage. The newest snapshot is the last. */
export type LookHistory = Record<'apUndo' | 'apRedo', Appearance[]>;

export function readHistory(storage: KeyValueStorage): LookHistory {
  const stack = (key: keyof LookHistory) => recordsOf(parseJson(readStored(storage, key))).map(appearanceOf);
  return { apUndo: stack('apUndo'), apRedo: stack('apRedo') };
}

/** Cuts both stacks to their depth. What the storage refuses still serves until the page goes. */
export function storeHistory(storage: KeyValueStorage, history: LookHistory): void {
  for (const [key, stack] of Object.entries(history)) {
    stack.splice(0, stack.length - DEPTH);
    writeStored(storage, key, JSON.stringify(stack));
  }
}
