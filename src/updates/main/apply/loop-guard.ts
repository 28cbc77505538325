// An update that cannot land must not close the application again and again. Only the user's own quit passes this.
import { join } from 'node:path';
import { attempt } from '../../../base/answer.ts';
import { numberOf, recordOf } from '../../../base/json.ts';
import { readJsonBounded } from '../../../base/main/read.ts';
import { PRIVATE, writeFileWhole } from '../../../base/main/write.ts';
import { MiB } from '../../../base/sizes.ts';
import { waits } from '../../waits.ts';
import type { Failures, Swap, UpdateBase } from '../parts.ts';
import { APPLY_FAILS_LOUD } from './failures.ts';

const GUARD_MAX = 8 * MiB;

export interface LoopGuard {
  /** Whether this version may be tried now. */
  autoApplyLoopSafe(version: string): boolean;
  /** Stages the pending update, unless the try cannot be noted. True once the swap script waits for this process. */
  stageOnce(version: string, mayLeave: () => Promise<boolean>): Promise<boolean>;
  /**
   * Lets the version be tried again after a failure that closed nothing. Once the failures have been told, the next try
   * waits all the same.
   */
  release(version: string): void;
}

export function createLoopGuard(
  { context }: Pick<UpdateBase, 'context'>,
  { applyFailRecord, noteApplyFailure }: Pick<Failures, 'applyFailRecord' | 'noteApplyFailure'>,
  { stageUpdateSwap }: Pick<Swap, 'stageUpdateSwap'>,
): LoopGuard {
  const { fs, clock } = context.services;
  const file = join(context.profile, '.update-autoapply');

  /** How many failures followed the one that was told first; negative before that. */
  function told(version: string): number {
    const record = applyFailRecord();
    return record?.version === version ? record.n - APPLY_FAILS_LOUD : -1;
  }

  function pauseOf(version: string): number {
    const { autoApply, refused } = waits;
    return refused[Math.min(told(version), refused.length - 1)] ?? autoApply;
  }

  const raise = (version: string) =>
    attempt(() => {
      writeFileWhole(fs, file, JSON.stringify({ version, at: clock.now() }), PRIVATE);
      return true;
    }) === true;

  function release(version: string): void {
    if (told(version) >= 0) raise(version);
    else attempt(() => fs.rmSync(file, { force: true }));
  }

  return {
    autoApplyLoopSafe(version) {
      const last = recordOf(readJsonBounded(fs, file, GUARD_MAX));
      const passed = clock.now() - numberOf(last.at);
      // A clock that was set back proves nothing.
      return last.version !== version || passed < 0 || passed >= pauseOf(version);
    },
    async stageOnce(version, mayLeave) {
      if (!raise(version)) {
        noteApplyFailure(version);
        return false;
      }
      const isStaged = await stageUpdateSwap(true, mayLeave);
      if (!isStaged) release(version);
      return isStaged;
    },
    release,
  };
}
