// The browser version saves every open chat after every click. A save that was proven on disk is not made again, for
// as long as nothing was changed and the file is the very one that proved it.
import { isAbsolute } from 'node:path';
import { attempt } from '../../base/answer.ts';
import type { Services } from '../../base/main/services.ts';
import { MiB } from '../../base/sizes.ts';
import type { SaveProofs } from '../proofs.ts';
import { currentIdentity } from './identity.ts';

const KEYS_MAX = 32 * MiB;

/** A whole request as it arrived. */
export interface CheckpointKey {
  id: string;
  text: string;
}

export interface Receipt<Data = unknown> {
  data: Data;
  generation: number;
  identity: string;
}

export function createCheckpointCache(services: Services, file: string) {
  if (!isAbsolute(file)) throw new Error('Absolute conversation store path required');
  const entries = new Map<string, { text: string; size: number; identity: string }>();
  let generation = 0;
  let bytes = 0;

  const identity = () => currentIdentity(services, file);

  function invalidate(): void {
    generation++;
    entries.clear();
    bytes = 0;
  }

  function isStill(proven: string): boolean {
    if (attempt(identity) === proven) return true;
    invalidate();
    return false;
  }

  return {
    invalidate,

    /** The key of a request; none for one with queue proofs, which always goes to the disk. */
    key(request: { id: string } & SaveProofs): CheckpointKey | undefined {
      return request.verifyQueue ? undefined : { id: request.id, text: JSON.stringify(request) };
    },

    hit({ id, text }: CheckpointKey): boolean {
      const entry = entries.get(id);
      return entry !== undefined && isStill(entry.identity) && entry.text === text;
    },

    /**
     * Reads the file, with a receipt of what it was then. A change in memory during the read leaves what was read true,
     * and only spoils the receipt.
     */
    async read<Data>(action: () => Promise<Data>): Promise<Receipt<Data>> {
      try {
        const before = { identity: identity(), generation };
        const data = await action();
        if (identity() !== before.identity) throw new Error('Conversation store changed during verification');
        return { data, ...before };
      } catch (failure) {
        invalidate();
        throw failure;
      }
    },

    remember({ id, text }: CheckpointKey, receipt: Receipt): void {
      if (receipt.generation !== generation || !isStill(receipt.identity)) return;
      const size = Buffer.byteLength(text);
      const total = bytes - (entries.get(id)?.size ?? 0) + size;
      if (total > KEYS_MAX) return;
      entries.set(id, { text, size, identity: receipt.identity });
      bytes = total;
    },
  };
}

export type CheckpointCache = ReturnType<typeof createCheckpointCache>;
